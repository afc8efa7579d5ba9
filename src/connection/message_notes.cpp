/*
 * Picks at most one note out of a batch of direct messages or community events and puts its text
 * together. Both searches run from the newest back. For direct messages, chats that are looked at,
 * mere requests to write and what was read elsewhere are passed over, with one inbox request at
 * most for the whole batch. The account is remembered at the start and compared again in show(),
 * just before the note appears.
 */
#include "connection/message_notes.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

#include "api/requests.h"
#include "base/argument.h"
#include "base/json_members.h"
#include "base/text.h"
#include "base/time.h"
#include "connection/connection.h"
#include "connection/people.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "library/library.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_text = 700;

// Lines without their margins, and one empty line at most between them.
std::string tidy_toast_text(std::string_view text)
{
    // Example: "a", three empty lines and "b" become "a", one empty line and "b", since the second
    // empty line finds the text already ending in two breaks.
    std::string tidy;
    for (auto line : split(trim(text), '\n'))
        if (line = trim(line); !line.empty() || !tidy.ends_with("\n\n"))
            tidy.append(line).push_back('\n');
    auto whole = trim(tidy);
    auto shown = first_chars(whole, longest_text);
    return std::string(shown) + (shown.size() < whole.size() ? "…" : "");
}

std::string message_toast_text(const ChatMessage& message)
{
    if (message.kind == "GAME")
        return message.game ? "Sent you a game: " + message.game->title : "Sent you a game";
    if (message.kind == "CALL")
        return "Missed call";
    // Text goes before files. With neither, the empty body is used, so front() below has a file to
    // name.
    if (!trim(message.body).empty() || message.files.empty())
        return tidy_toast_text(message.body);
    return message.files.size() == 1 ? "Sent you " + message.files.front().name
                                     : fmt::format("Sent you {} files", message.files.size());
}

bool is_looked_at(Core& core, const std::string& username)
{
    return core.windows->chat_in_front(username) ||
           (core.connection->embedded_chat.copy() == username && core.windows->main_in_front());
}

// The chats as they are by now. Asked for once at most, and not for long: calls come in through the same
// line.
class InboxNow {
public:
    // Of messages that came at `came_at` by the service's clock: the PC's may be wrong.
    InboxNow(Core& core, std::int64_t came_at) : core_(core), came_at_(came_at) {}

    bool only_asks_to_write(const std::string& username)
    {
        auto& people = *core_.connection->people;
        // A request may have been answered elsewhere since.
        bool heard = people.is_request(username) == false || read();
        // Asked a second time, since read() may have taught people the answer. If it is still
        // unknown, an inbox that was read lets the note through, and after a failed request only
        // strangers are held back.
        return people.is_request(username).value_or(!heard && !people.known(username));
    }
    // After a sleep many come that were read on the phone meanwhile.
    bool was_read_elsewhere(const ChatMessage& message)
    {
        constexpr int fresh = 20; // seconds
        auto sent = parse_rfc3339_secs(message.at);
        // The order spares requests: a message sent 19 seconds before it came asks nothing, one of
        // 20 seconds does. An unreadable time or a failed request lets the note through, and a
        // chat absent from the inbox counts as read.
        return sent && came_at_ - *sent >= fresh && read() &&
               std::ranges::none_of((*inbox_)->items, [&](const ChatSummary& chat) {
                   return chat.with.username == message.with && chat.unread > 0;
               });
    }

private:
    bool read()
    {
        // A failure is kept as well, so an absent service costs the three seconds once and not for
        // each message.
        if (!inbox_) {
            inbox_ = api_messages_inbox(*core_.api, Unauthorized::IsRejected, Seconds(3));
            if (*inbox_)
                core_.connection->people->take_inbox((*inbox_)->items);
        }
        return inbox_->has_value();
    }

    Core& core_;
    const std::int64_t came_at_;
    std::optional<Result<Inbox>> inbox_;
};

// The requests on the way to a note take time, in which the account may have left, and another one come.
void show(Core& core, int account, MessageToast toast)
{
    if (core.api->has_token() && core.library->account() == account)
        core.toasts->show_message(std::move(toast));
}

std::vector<std::string> first_file_ids(const json& files)
{
    constexpr std::size_t most = 10;
    std::vector<std::string> ids;
    // Files without an id do not count towards the ten, and anything but an array gives none.
    if (files.is_array())
        for (const auto& file : files)
            if (auto id = text_member(file, "id"); id && ids.size() < most)
                ids.push_back(*std::move(id));
    return ids;
}

std::string channel_toast_text(Core& core, const json& data, const std::string& channel,
                               const std::string& author)
{
    const auto& message = member(data, "message");
    auto body = text_member(message, "body").value_or("");
    bool sealed = is_group_text(body);
    // A sealed body is not shown as it stands: the excerpt comes first, and only without one is
    // the body opened below.
    auto text = sealed ? "" : tidy_toast_text(body);
    if (text.empty())
        text = text_member(data, "excerpt").value_or("");
    if (!sealed || !text.empty())
        return text;

    auto opened = open_channel_items(core, channel, "msg",
                                     {{"note", body, author, first_file_ids(member(message, "files"))}})
                      .at(0);
    text = escape_group_text(opened.text.value_or(""));
    if (!text.empty())
        return text;
    // Opened, but without text: the first file's name, else the game's title, else nothing.
    return !opened.files.empty() ? opened.files.front().name : opened.game ? opened.game->title : "";
}

}

void note_direct_messages(Core& core, const std::vector<ChatMessage>& messages, std::int64_t came_at)
{
    if (core.app->do_not_disturb)
        return;
    // Many come at once after a night: whoever gets no note takes nobody else's.
    std::set<std::string_view> without_note;
    auto account = core.library->account();
    InboxNow inbox(core, came_at);
    // With messages from A, B and B, and B's chat in front, B is struck off at the newest one, the
    // other is skipped without asking again, and A's gets the note.
    auto last = std::find_if(messages.rbegin(), messages.rend(), [&](const ChatMessage& message) {
        // Own messages and calls that were not missed do not strike the chat off: an older message
        // in it may still get the note.
        if (message.mine || (message.kind == "CALL" && !message.body.starts_with("missed")) ||
            without_note.contains(message.with))
            return false;
        if (!is_looked_at(core, message.with) && !inbox.only_asks_to_write(message.with) &&
            !inbox.was_read_elsewhere(message))
            return true;
        without_note.insert(message.with);
        return false;
    });
    if (last == messages.rend())
        return;
    // Comes before the look at the settings, so it happens even with notes switched off;
    // do-not-disturb above holds back both.
    core.windows->ask_for_attention_in_chat(last->with);
    if (!core.app->settings.copy().messageToasts)
        return;
    auto person = core.connection->people->resolve(last->with);
    show(core, account,
         {.username = person.username,
          .displayName = person.displayName,
          .avatarUrl = person.avatarUrl,
          .text = message_toast_text(*last)});
}

void note_community_events(Core& core, const std::vector<json>& events)
{
    auto account = core.library->account();
    auto last = std::find_if(events.rbegin(), events.rend(), [](const json& event) {
        // The comparison is with the JSON value true, so a text "true" does not count.
        return member(event, "type") == "message.create" && member(event, "notify") == true;
    });
    // A main window in front holds the note back, whichever channel it shows.
    if (last == events.rend() || core.windows->main_in_front() || !core.app->settings.copy().messageToasts ||
        core.app->do_not_disturb)
        return;

    const auto& data = member(*last, "data");
    const auto& author = member(member(data, "message"), "author");
    auto server = text_member(*last, "server").value_or(""),
         channel = text_member(*last, "channel").value_or("");
    auto username = text_member(author, "username").value_or("");
    auto name = text_member(author, "nickname");
    if (!name || name->empty())
        name = text_member(author, "displayName");
    // Ids or a username in the wrong form end it here, before a message is opened with them.
    if (!name || !is_uuid_text(server) || !is_uuid_text(channel) || !validate_username(username))
        return;

    // Gives for example "#general · Foo", each name cut to 40 characters.
    auto place =
        fmt::format("#{} · {}", first_chars(text_member(data, "channelName").value_or("channel"), 40),
                    first_chars(text_member(data, "serverName").value_or("server"), 40));
    auto text = channel_toast_text(core, data, channel, username);
    show(core, account,
         {username, std::string(first_chars(*name, 60)), text_member(author, "avatarUrl"),
          std::string(first_chars(text, longest_text)), CommunityPlace{server, channel, place}});
}

}
