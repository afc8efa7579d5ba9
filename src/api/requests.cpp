/*
 * Asks for a game, the inbox and a conversation, encoding names for the path so that a slash in
 * them cannot change it. Answers with lists of messages survive single unreadable items.
 */
#include "api/requests.h"

#include "api/lists.h"
#include "base/text.h"

namespace pexlo {

Result<GameInfo> api_game_get(ApiClient& api, std::string_view slug, Unauthorized unauthorized)
{
    return api.fetch<GameInfo>({.unauthorized = unauthorized, .path = "/app/games/" + url_encode(slug)});
}

Result<Inbox> api_messages_inbox(ApiClient& api, Unauthorized unauthorized, Milliseconds time_out)
{
    return fetch_readable<Inbox>(
        api, {.unauthorized = unauthorized, .path = "/app/messages/inbox", .time_out = time_out});
}

Result<Conversation> api_conversation_get(ApiClient& api, std::string_view username,
                                          std::optional<std::int64_t> before, Unauthorized unauthorized)
{
    Request request{.unauthorized = unauthorized, .path = "/app/messages/with/" + url_encode(username)};
    // Without `before` the query stays empty; 0 is a value like others and is sent.
    if (before)
        request.query = {{"before", std::to_string(*before)}};
    return fetch_readable<Conversation>(api, std::move(request));
}

}
