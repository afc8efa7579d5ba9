// Requests that several features make. One that a single feature makes stands there.
#pragma once

#include "api/client.h"
#include "records/chat.h"
#include "records/games.h"

namespace pexlo {

Result<GameInfo> api_game_get(ApiClient& api, std::string_view slug, Unauthorized unauthorized);
Result<Inbox> api_messages_inbox(ApiClient& api, Unauthorized unauthorized,
                                 Milliseconds time_out = Seconds(20));
// The latest messages with somebody, or those before one of them.
Result<Conversation> api_conversation_get(ApiClient& api, std::string_view username,
                                          std::optional<std::int64_t> before, Unauthorized unauthorized);

}
