// Direct messages. None leaves this PC unsealed.
#include <algorithm>

#include "api/interruption.h"
#include "api/requests.h"
#include "base/argument.h"
#include "base/text.h"
#include "connection/connection.h"
#include "connection/message_line.h"
#include "connection/people.h"
#include "e2e/e2e.h"
#include "modules/modules.h"
#include "social/commands.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// An empty string counts as absent, so the checks and the sealing that follow need only ask
// whether a value is there.
std::optional<std::string> unless_empty(std::optional<std::string> text)
{
    return text && !text->empty() ? std::move(text) : std::nullopt;
}

// The name is validated before it becomes part of a path, so callers may append "/read" or
// "/typing" without a check of their own.
Result<std::string> conversation_path(const std::string& username)
{
    TRY(validate_username(username));
    return "/app/messages/with/" + username;
}

Result<ChatMessage> message_send(Core& core, std::string to, std::string body, std::string reference,
                                 std::optional<std::vector<std::string>> files,
                                 std::optional<std::string> game, std::optional<std::string> reply_to)
{
    TRY(validate_username(to));
    // The text is trimmed before it is counted or tested for emptiness, so the limits below apply
    // to what is really sent.
    MessageToSeal message{.to = to,
                          .text = std::string(trim(body)),
                          .reference = reference,
                          .files = files.value_or(std::vector<std::string>()),
                          .game = unless_empty(game),
                          .reply_to = unless_empty(reply_to)};
    bool has_files = !message.files.empty();
    // A message needs text, a game or a file, and a game cannot travel together with files. Five
    // files pass and six are refused; a body that trims to nothing is fine beside a file but
    // refused alone. The game and reply_to are tested only when present, which is why empty ones
    // were dropped above. Every breach gives the same 400, before anything is sealed.
    if (count_chars(message.text) > 1000 || !is_reference_text(reference) || message.files.size() > 5 ||
        !std::ranges::all_of(message.files, is_file_id) ||
        (message.game && (message.game->size() > 200 || has_files)) ||
        (message.text.empty() && !message.game && !has_files) ||
        (message.reply_to && !is_uuid_text(*message.reply_to)))
        return rejected(400);
    return seal_and_send_message(core, message);
}

Result<> community_send_dm(Core& core, const WindowPtr& window, std::string username, std::string text,
                           std::string reference)
{
    TRY(core.modules->require("community"));
    TRY(require_main_window(window));
    // Counted on the untrimmed text, unlike the 1000 in message_send, so 599 letters and two
    // spaces are refused here. An empty text passes this line, but message_send refuses it, as
    // there is neither a game nor a file.
    if (count_chars(text) > 600)
        return rejected(400);
    // The sent message is dropped; the caller learns only whether it worked.
    TRY(message_send(core, username, text, reference, {}, {}, {}));
    return {};
}

Result<Conversation> messages_with(Core& core, std::string username, std::optional<std::int64_t> before)
{
    TRY(validate_username(username));
    if (before && *before < 1)
        return rejected(400);
    auto answer = api_conversation_get(*core.api, username, before, Unauthorized::SignsOut);
    // Only the newest messages are handed to read_again, and only when the fetch was interrupted:
    // a refusal, or a failed fetch of older messages with `before`, is just reported. The error
    // still reaches the caller through the next line, which moves the answer and so has to come
    // second.
    if (!answer && !before && is_interruption(answer.error()))
        core.connection->messages->read_again(username);
    auto conversation = TRY(std::move(answer));
    core.connection->people->remember(conversation.with);
    conversation.items = open_messages(core, username, std::move(conversation.items));
    return conversation;
}

Result<Inbox> message_inbox(Core& core)
{
    auto inbox = TRY(api_messages_inbox(*core.api, Unauthorized::SignsOut));
    // The next line moves the items away, so people has to take them first.
    core.connection->people->take_inbox(inbox.items);
    inbox.items = open_chats(core, std::move(inbox.items));
    return inbox;
}

Result<> message_read(Core& core, std::string username)
{
    auto path = TRY(conversation_path(username));
    TRY(core.api->send({.unauthorized = Unauthorized::SignsOut, .method = "PUT", .path = path + "/read"}));
    // Reached only when the service has accepted the request; after a failure neither the toasts
    // nor the listeners hear of it.
    core.toasts->message_was_read(username);
    core.emit(events::messages_changed);
    return {};
}

Result<> message_typing(Core& core, std::string username)
{
    // A bad name is still reported, but the outcome of the request is ignored, and being
    // unauthorized does not sign anyone out over it.
    auto path = TRY(conversation_path(username));
    (void)core.api->send(
        {.unauthorized = Unauthorized::IsRejected, .method = "POST", .path = path + "/typing"});
    return {};
}

Result<> message_request(Core& core, std::string username, bool accept)
{
    TRY(validate_username(username));
    TRY(core.api->send({.unauthorized = Unauthorized::SignsOut,
                        .method = "PUT",
                        .path = "/app/messages/requests/" + username,
                        .body = {{"accept", accept}}}));
    // Accepting and declining both settle the request, so it is forgotten either way, though not
    // before the service has agreed. The event comes after that, so listeners find it gone.
    core.connection->people->forget_request(username);
    core.emit(events::messages_changed);
    return {};
}

}

void add_message_commands(Commands& commands)
{
    commands.add("message_send", message_send);
    commands.add("community_send_dm", community_send_dm);
    commands.add("messages_with", messages_with);
    commands.add("message_inbox", message_inbox);
    commands.add("message_read", message_read);
    commands.add("message_typing", message_typing);
    commands.add("message_request", message_request);
}

}
