// Commands for what the bell shows. The service keeps it all.
#include "api/client.h"
#include "base/argument.h"
#include "social/commands.h"

namespace pexlo {

namespace {

// Pages count from 1 and the last one is included: 0 and 51 are refused, 1 and 50 pass. At 20
// entries a page, the list reaches back 1000 entries at most.
constexpr int last_page = 50;

Result<json> notifications_list(Core& core, std::int32_t page)
{
    if (page < 1 || page > last_page)
        return rejected(400);
    return core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut,
                                  .path = "/app/notifications",
                                  .query = {{"page", std::to_string(page)}, {"size", "20"}}});
}

Result<json> notifications_unread(Core& core)
{
    return core.api->fetch<json>(
        {.unauthorized = Unauthorized::SignsOut, .path = "/app/notifications/unread-count"});
}

// Nothing is emitted after success, so the caller has to ask for the unread count again if it
// shows one.
Result<> notification_read(Core& core, std::string id)
{
    // The id becomes part of the path, so "../../account" has to be stopped here, before it could
    // name something else.
    if (!is_uuid_text(id))
        return rejected(400);
    return core.api->send({.unauthorized = Unauthorized::SignsOut,
                           .method = "PATCH",
                           .path = "/app/notifications/" + id + "/read"});
}

// Takes no ids; what counts as all is up to the service.
Result<> notifications_read_all(Core& core)
{
    return core.api->send(
        {.unauthorized = Unauthorized::SignsOut, .method = "POST", .path = "/app/notifications/read-all"});
}

}

void add_notification_commands(Commands& commands)
{
    commands.add("notifications_list", notifications_list);
    commands.add("notifications_unread", notifications_unread);
    commands.add("notification_read", notification_read);
    commands.add("notifications_read_all", notifications_read_all);
}

}
