#include "api/messages.h"

#include "api/lists.h"

namespace pexlo {

Result<Inbox> api_messages_inbox(ApiClient& api, bool keep_session)
{
    return fetch_readable<Inbox>(api, {.path = "/app/messages/inbox", .keep_session = keep_session});
}

Result<ChatMessage> api_message_send(ApiClient& api, const OutgoingMessage& message)
{
    json body = {{"body", message.body}, {"ref", message.ref}, {"to", message.to}};
    if (!message.files.empty())
        body["files"] = message.files;
    if (message.replyTo)
        body["replyTo"] = *message.replyTo;
    return api.fetch<ChatMessage>({.method = "POST", .path = "/app/messages", .body = body});
}

Result<ChatFile> api_message_file_upload(ApiClient& api, std::string sealed)
{
    static constexpr int explained[] = {400};
    auto file = api.fetch<ChatFile>({.method = "POST",
                                     .path = "/app/messages/files",
                                     .query = {{"name", "sealed.bin"}, {"sealed", "true"}},
                                     .body = RequestBody::bytes(std::move(sealed)),
                                     .time_out = Seconds(300),
                                     .explained = explained});
    if (!file && file.error() == rejected(413).error())
        return said("That file is larger than your plan allows.");
    return file;
}

Result<ChatMessage> api_call_record(ApiClient& api, const std::string& to, const std::string& outcome,
                                    std::int64_t seconds, const std::string& ref, bool keep_session)
{
    return api.fetch<ChatMessage>(
        {.method = "POST",
         .path = "/app/calls/record",
         .body = {{"outcome", outcome}, {"ref", ref}, {"seconds", seconds}, {"to", to}},
         .keep_session = keep_session});
}

Result<> api_call_signal(ApiClient& api, const std::string& to, const std::string& call_id,
                         const std::string& kind, const std::optional<std::string>& payload,
                         bool keep_session)
{
    json body = {{"callId", call_id}, {"kind", kind}, {"payload", nullptr}, {"to", to}};
    if (payload)
        body["payload"] = *payload;
    return api.send(
        {.method = "POST", .path = "/app/calls/signal", .body = body, .keep_session = keep_session});
}

Result<FriendsActivity> api_friends_activity(ApiClient& api, bool keep_session)
{
    return fetch_readable<FriendsActivity>(api,
                                           {.path = "/app/friends/activity", .keep_session = keep_session});
}

Result<json> api_user_lists(ApiClient& api, const std::string& username, const std::string& list)
{
    Request request{.path = "/users/" + username + "/" + list, .web = true, .keep_session = true};
    if (list == "activity")
        request.query = {{"limit", "8"}};
    return api.fetch<json>(std::move(request));
}

}
