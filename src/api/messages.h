// Direct messages, calls and friends.
#pragma once

#include "api/client.h"
#include "records/chat.h"
#include "records/people.h"

namespace pexlo {

Result<Inbox> api_messages_inbox(ApiClient& api, Unauthorized unauthorized);

struct OutgoingMessage {
    std::string to, body, ref;
    std::optional<std::string> replyTo;
    std::vector<std::string> files; // identifiers of uploads
};

// Gives the message as the service keeps it.
Result<ChatMessage> api_message_send(ApiClient& api, const OutgoingMessage& message);
// The service never learns the name of the file.
Result<ChatFile> api_message_file_upload(ApiClient& api, std::string sealed);

Result<ChatMessage> api_call_record(ApiClient& api, const std::string& to, const std::string& outcome,
                                    std::int64_t seconds, const std::string& ref, Unauthorized unauthorized);
Result<> api_call_signal(ApiClient& api, const std::string& to, const std::string& call_id,
                         const std::string& kind, const std::optional<std::string>& payload,
                         Unauthorized unauthorized);

Result<FriendsActivity> api_friends_activity(ApiClient& api, Unauthorized unauthorized);
// `username` was validated; the lists are "profile", "overview", "games/common" and "activity".
Result<json> api_user_lists(ApiClient& api, const std::string& username, const std::string& list);

}
