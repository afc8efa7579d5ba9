// What calls ask of the service.
#pragma once

#include "api/client.h"
#include "records/chat.h"

namespace pexlo {

Result<> send_call_signal(ApiClient& api, const std::string& to, const std::string& call_id,
                          const std::string& kind, const std::optional<std::string>& payload,
                          Unauthorized unauthorized);
// Writes a call that is over into the conversation.
Result<ChatMessage> record_call(ApiClient& api, const std::string& to, const std::string& outcome,
                                std::int64_t seconds, const std::string& ref, Unauthorized unauthorized);

}
