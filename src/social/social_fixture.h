// The social commands, called as a page would.
#pragma once

#include "connection/connection_fixture.h"
#include "files/picked_files.h"
#include "social/social.h"

namespace pexlo {

class SocialTest : public ConnectionTest {
protected:
    SocialTest()
    {
        core->picked_files = std::make_shared<PickedFiles>();
        make_social(*core);
        add_social_commands(commands);
        add_connection_commands(commands);
    }

    // What the page gets: JSON, or the text of the failure.
    std::string call(std::string_view command, json arguments = json::object(),
                     std::string_view from = "main")
    {
        auto window = shell.find(from) ? shell.find(from) : *shell.open({.label = std::string(from)});
        auto parsed = *parse_json(write_json(arguments));
        auto answer = commands.find(command)->run({command, *core, window, parsed});
        return answer ? *answer : read_json(answer.error()).get<std::string>();
    }
    // Since the last call, with their queries and bodies: "GET /app/activity?page=1", "PATCH /app/… {…}".
    std::vector<std::string> asked()
    {
        std::vector<std::string> lines;
        for (const auto& each : service->take_all())
            lines.push_back(each.request + (each.query.empty() ? "" : "?" + each.query) +
                            (each.http.body.empty() ? "" : " " + each.http.body));
        return lines;
    }

    Commands commands;
};

}
