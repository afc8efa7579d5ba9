/*
 * Turns messages, calls and questions about friends into requests to the service and reads the
 * answers into records. The inbox and the friends' activity go through fetch_readable, so that one
 * unreadable item does not cost the whole list; the others must read as a whole. Nothing is kept
 * between calls. Callers choose what an unauthorized answer means, except where a function fixes
 * it itself.
 */
#include "api/messages.h"

#include "api/lists.h"

namespace pexlo {

Result<Inbox> api_messages_inbox(ApiClient& api, Unauthorized unauthorized)
{
    return fetch_readable<Inbox>(api, {.unauthorized = unauthorized, .path = "/app/messages/inbox"});
}

Result<ChatMessage> api_message_send(ApiClient& api, const OutgoingMessage& message)
{
    json body = {{"body", message.body}, {"ref", message.ref}, {"to", message.to}};
    // Left out of the body when there are none, as is `replyTo` below, instead of being sent
    // empty.
    if (!message.files.empty())
        body["files"] = message.files;
    if (message.replyTo)
        body["replyTo"] = *message.replyTo;
    return api.fetch<ChatMessage>(
        {.unauthorized = Unauthorized::SignsOut, .method = "POST", .path = "/app/messages", .body = body});
}

Result<ChatFile> api_message_file_upload(ApiClient& api, std::string sealed)
{
    static constexpr int explained[] = {400};
    // The name is the same for all uploads, so the real one is not passed on. Five minutes leave
    // time for large files.
    auto file = api.fetch<ChatFile>({.unauthorized = Unauthorized::SignsOut,
                                     .method = "POST",
                                     .path = "/app/messages/files",
                                     .query = {{"name", "sealed.bin"}, {"sealed", "true"}},
                                     .body = RequestBody::bytes(std::move(sealed)),
                                     .time_out = Seconds(300),
                                     .explained = explained});
    // Only a 413, the status for a body that is too large, gets this text; other failures are
    // returned unchanged.
    if (!file && file.error() == rejected(413).error())
        return said("That file is larger than your plan allows.");
    return file;
}

Result<ChatMessage> api_call_record(ApiClient& api, const std::string& to, const std::string& outcome,
                                    std::int64_t seconds, const std::string& ref, Unauthorized unauthorized)
{
    return api.fetch<ChatMessage>(
        {.unauthorized = unauthorized,
         .method = "POST",
         .path = "/app/calls/record",
         .body = {{"outcome", outcome}, {"ref", ref}, {"seconds", seconds}, {"to", to}}});
}

Result<> api_call_signal(ApiClient& api, const std::string& to, const std::string& call_id,
                         const std::string& kind, const std::optional<std::string>& payload,
                         Unauthorized unauthorized)
{
    // Unlike the optional fields of a message, a missing payload is sent, as null.
    json body = {{"callId", call_id}, {"kind", kind}, {"payload", nullptr}, {"to", to}};
    if (payload)
        body["payload"] = *payload;
    return api.send(
        {.unauthorized = unauthorized, .method = "POST", .path = "/app/calls/signal", .body = body});
}

Result<FriendsActivity> api_friends_activity(ApiClient& api, Unauthorized unauthorized)
{
    return fetch_readable<FriendsActivity>(api,
                                           {.unauthorized = unauthorized, .path = "/app/friends/activity"});
}

Result<json> api_user_lists(ApiClient& api, const std::string& username, const std::string& list)
{
    // The name goes into the path as it is, which is why it must have been validated before.
    Request request{
        .unauthorized = Unauthorized::IsRejected, .path = "/users/" + username + "/" + list, .web = true};
    if (list == "activity")
        request.query = {{"limit", "8"}};
    return api.fetch<json>(std::move(request));
}

}
