// Commands about other people: their pages, following them, and what everybody did lately.
#include <algorithm>
#include <future>

#include "api/lists.h"
#include "base/argument.h"
#include "connection/connection.h"
#include "connection/friends.h"
#include "records/taste.h"
#include "social/commands.h"

namespace pexlo {

namespace {

constexpr int last_page = 50;

// The page is there as soon as the person is: the rest of it may be missing.
Result<json> person_page(Core& core, std::string username)
{
    TRY(validate_username(username));
    auto fetch = [&](const std::string& list, NamedTexts query = {}) {
        return core.api->fetch<json>({.unauthorized = Unauthorized::IsRejected,
                                      .path = "/users/" + username + "/" + list,
                                      .web = true,
                                      .query = std::move(query)});
    };
    // Beside this thread, or after it where the system has no other to give.
    auto begin = [&](const char* list, NamedTexts query = {}) { return std::async(fetch, list, query); };
    auto overview = begin("overview"), common = begin("games/common"),
         activity = begin("activity", {{"limit", "8"}});
    auto profile = TRY(fetch("profile"));
    return json{{"profile", std::move(profile)},
                {"overview", overview.get().value_or(json())},
                {"common", common.get().value_or(json())},
                {"activity", activity.get().value_or(json())}};
}

Result<> person_follow(Core& core, std::string username, bool on)
{
    TRY(validate_username(username));
    TRY(core.api->send({.unauthorized = Unauthorized::IsRejected,
                        .method = on ? "PUT" : "DELETE",
                        .path = "/users/" + username + "/follow",
                        .web = true}));
    core.connection->friends->forget();
    core.emit(events::friends_changed);
    return {};
}

Result<DnaMatch> person_dna_match(Core& core, std::string username)
{
    TRY(validate_username(username));
    return core.api->fetch<DnaMatch>({.unauthorized = Unauthorized::IsRejected,
                                      .path = "/users/" + username + "/dna/match",
                                      .web = true,
                                      .query = {{"lang", "en"}}});
}

Result<ActivityPage> activity_feed(Core& core, std::string scope, std::int32_t page)
{
    static constexpr std::string_view scopes[] = {"all", "mine", "friends"};
    if (std::ranges::find(scopes, scope) == std::end(scopes) || page < 1 || page > last_page)
        return rejected(400);
    return fetch_readable<ActivityPage>(*core.api,
                                        {.unauthorized = Unauthorized::SignsOut,
                                         .path = "/app/activity",
                                         .query = {{"scope", scope}, {"page", std::to_string(page)}}});
}

}

void add_people_commands(Commands& commands)
{
    commands.add("person_page", person_page);
    commands.add("person_follow", person_follow);
    commands.add("person_dna_match", person_dna_match);
    commands.add("activity_feed", activity_feed);
}

}
