// Commands about other people: their pages, following them, and what everybody did lately.
#include <algorithm>
#include <array>

#include "api/lists.h"
#include "base/argument.h"
#include "connection/connection.h"
#include "connection/friends.h"
#include "core/side_by_side.h"
#include "records/taste.h"
#include "social/commands.h"

namespace pexlo {

namespace {

constexpr int last_page = 50;

// The page is there as soon as the person is: the rest of it may be missing.
Result<json> person_page(Core& core, std::string username)
{
    TRY(validate_username(username));
    // The name is the key in the finished page, the path the end of the address: "common" comes
    // from "games/common". The answer starts as JSON null and is replaced by the part's own
    // request.
    struct Part {
        const char* name;
        const char* path;
        NamedTexts query = {};
        Result<json> answer = json();
    };
    // The profile has to stay first, because the check after the requests looks at the front part
    // alone to decide whether there is a page.
    std::array parts = {Part{.name = "profile", .path = "profile"},
                        Part{.name = "overview", .path = "overview"},
                        Part{.name = "common", .path = "games/common"},
                        Part{.name = "activity", .path = "activity", .query = {{"limit", "8"}}}};
    // Each call writes only to its own parts[i], so no lock is needed. The lambda holds parts and
    // username by reference, and the answers are read right after, so side_by_side has to wait for
    // all the calls.
    side_by_side(core, parts.size(), [&](std::size_t i) {
        auto& part = parts[i];
        part.answer = core.api->fetch<json>({.unauthorized = Unauthorized::IsRejected,
                                             .path = "/users/" + username + "/" + part.path,
                                             .web = true,
                                             .query = part.query});
    });
    // A failed profile fails the whole command with the profile's own error, whatever the other
    // three brought.
    if (!parts.front().answer)
        return parts.front().answer;
    json page;
    // A part that failed becomes null instead of vanishing, so a page always has all four keys.
    for (auto& part : parts)
        page[part.name] = std::move(part.answer).value_or(json());
    return page;
}

// Following and unfollowing share one path and differ only in the method, PUT or DELETE.
Result<> person_follow(Core& core, std::string username, bool on)
{
    TRY(validate_username(username));
    TRY(core.api->send({.unauthorized = Unauthorized::IsRejected,
                        .method = on ? "PUT" : "DELETE",
                        .path = "/users/" + username + "/follow",
                        .web = true}));
    // The remembered friends go before the event is emitted; otherwise a listener that reads them
    // at once could get the old list. A failed request changes neither.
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
    // The scope is matched exactly, so "Friends" is refused while "friends" passes. Pages 1 to 50
    // are allowed, as for the notifications.
    if (std::ranges::find(scopes, scope) == std::end(scopes) || page < 1 || page > last_page)
        return rejected(400);
    // This asks for the account's own feed, so being unauthorized signs out, unlike in the
    // requests about a person above.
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
