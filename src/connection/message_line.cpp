#include "connection/message_line.h"

#include <algorithm>

#include "api/lists.h"
#include "api/requests.h"
#include "base/argument.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "connection/account.h"
#include "connection/connection.h"
#include "connection/message_notes.h"
#include "connection/people.h"
#include "connection/session_reports.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "library/library.h"
#include "platform/network.h"

namespace pexlo {

namespace {

constexpr std::size_t most_typing = 20;
constexpr int most_reports = 5; // of this PC to a service that is too busy for them

// The addresses by which the phone can wake this PC: cables before radios.
std::vector<std::string> wake_addresses(Network& network)
{
    constexpr std::size_t most = 2;
    auto adapters = network.connected();
    std::ranges::sort(adapters, {}, [](const NetworkAdapter& adapter) {
        return std::pair(adapter.wireless, adapter.hardware_address);
    });
    std::vector<std::string> addresses;
    for (auto& adapter : adapters)
        if (addresses.size() < most &&
            std::ranges::find(addresses, adapter.hardware_address) == addresses.end())
            addresses.push_back(std::move(adapter.hardware_address));
    return addresses;
}

// False while the service is away or too busy. What it refuses it would refuse again.
bool tell(Core& core, std::string path, RequestBody body)
{
    auto sent = core.api->send({.unauthorized = Unauthorized::IsRejected,
                                .method = "PUT",
                                .path = std::move(path),
                                .body = std::move(body)});
    return sent || sent.error().kind() == Error::Kind::Rejected;
}

bool is_call_signal(const CallSignal& signal)
{
    constexpr std::string_view kinds[] = {"invite", "accept", "decline",   "cancel", "hangup",
                                          "offer",  "answer", "candidate", "busy",   "state"};
    return validate_username(signal.from) && is_reference_text(signal.callId) && signal.callId.size() >= 8 &&
           std::ranges::count(kinds, signal.kind);
}

std::optional<CallSignal> checked_call_signal(Core& core, CallSignal signal)
{
    if (!is_call_signal(signal))
        return std::nullopt;
    if (!is_sealed_signal_kind(signal.kind))
        return signal;
    auto identity = ensure_e2e_keys(core).value_or(nullptr);
    Signers signers(core, {signal.from});
    do
        if (auto opened = open_call_signal_payload(signal, identity.get(), signers.of(signal.from)))
            return opened;
    while (signers.renewed(signal.from));
    return std::nullopt;
}

}

MessageLine::MessageLine(Core& core) : core_(core), phone_(core)
{
    core.app->settings_changed.listen([this](const Settings& before, const Settings& now) {
        if (now.phoneRemote != before.phoneRemote && core_.api->has_token())
            core_.run([this] { tell_about_phone(); });
    });
    core.signed_out.listen([this] { account_left_ = true; });
}

void MessageLine::begin()
{
    phone_.accept_from_now();
    core_.run([this] {
        name_thread("pexlo-messages");
        (void)core_.connection->account->await_signed_in();
        while (core_.clock->wait(turn()))
            ;
    });
}

bool MessageLine::tell_about_pc()
{
    bool heard = tell_about_phone();
    return tell(core_, "/app/device/specs", device_specs(core_.system)) && heard;
}

bool MessageLine::tell_about_phone()
{
    std::scoped_lock lock(telling_);
    bool allowed = core_.app->settings.copy().phoneRemote;
    auto addresses = allowed ? wake_addresses(*core_.system.network) : std::vector<std::string>();
    bool heard = tell(core_, "/app/remote/allowed", {{"allowed", allowed}});
    return tell(core_, "/app/device/wake", {{"macs", addresses}}) && heard;
}

Milliseconds MessageLine::turn()
{
    bool left = account_left_.exchange(false);
    if (left || pause_.is_stuck())
        cursors_.reset();
    if (left)
        reports_ = 0;
    if (!core_.api->has_token())
        return while_idle;
    // Whoever signs in makes this PC a new one for the service. An outage counts as one try.
    if (reports_ == 0 || (cursors_ && reports_ < most_reports))
        reports_ = tell_about_pc() ? most_reports : reports_ + 1;
    auto wait = cursors_ ? poll() : fetch_inbox();
    // A failure of the last account's request says nothing about the next one's.
    return account_left_ ? Milliseconds(0) : wait;
}

Milliseconds MessageLine::fetch_inbox()
{
    auto inbox = api_messages_inbox(*core_.api, Unauthorized::SignsOut);
    if (!inbox)
        return pause_.after(inbox.error());
    note_answer();
    cursors_ = {inbox->cursor, inbox->signalCursor};
    core_.connection->people->take_inbox(inbox->items);
    set_up_keys();
    purge_old_sealed_file_records(core_);
    core_.emit(events::messages_changed);
    // What came before these cursors is told to nobody.
    tell_all_chats();
    return Milliseconds(0);
}

// Whether it is the first one after a failure.
bool MessageLine::note_answer()
{
    bool is_back = pause_.answered();
    if (is_back)
        core_.connection->sessions->send_soon(); // until they arrive, the window says "Offline"
    return is_back;
}

void MessageLine::set_up_keys()
{
    setup_e2e_keys(core_);
    link_poll_announced(core_);
}

Milliseconds MessageLine::poll()
{
    auto started = core_.clock->uptime();
    auto news =
        fetch_readable<MessagePoll>(*core_.api, {.unauthorized = Unauthorized::SignsOut,
                                                 .path = "/app/messages/poll",
                                                 .query = {{"after", std::to_string(cursors_->messages)},
                                                           {"sig", std::to_string(cursors_->signals)},
                                                           {"wait", std::to_string(longest_poll.count())}},
                                                 .time_out = longest_poll + beyond_poll});
    if (!news)
        return pause_.after(news.error());
    auto came_at = core_.api->answered_at();
    bool is_back = note_answer();
    cursors_ = {news->cursor, std::max(cursors_->signals, news->signalCursor)};
    bool empty = news->items.empty() && news->signals.empty();
    auto messages = take_messages(std::move(news->items));
    if (is_back)
        tell_all_chats();
    else
        tell_unreadable_chats();
    news->typing.resize(std::min(news->typing.size(), most_typing));
    if (!news->typing.empty())
        core_.emit(events::messages_typing, news->typing);
    take_signals(std::move(news->signals));
    if (!account_left_) // At last: it may ask the service, and a call that came with them is not to wait.
        note_direct_messages(core_, messages, came_at);
    // Until then no page offers to fetch the keys, and no other device gets them from here.
    if (empty && e2e_setup_awaits_service(core_))
        set_up_keys();
    return empty ? pause_after_nothing(core_.clock->uptime() - started) : Milliseconds(0);
}

void MessageLine::tell_all_chats()
{
    unreadable_.set({});
    core_.emit(events::messages_missed);
}

// The service may go on refusing one chat, which is to cost no other: it is not tried with each of their
// messages.
void MessageLine::tell_unreadable_chats()
{
    auto now = core_.clock->uptime();
    auto chats = now < next_reading_ ? std::vector<std::string>() : unreadable_.exchange({});
    if (chats.empty())
        return;
    next_reading_ = now + Seconds(5);
    core_.emit(events::messages_unreadable, chats);
}

std::vector<ChatMessage> MessageLine::take_messages(std::vector<ChatMessage> messages)
{
    if (messages.empty())
        return messages;
    messages = open_new_messages(core_, std::move(messages));
    if (account_left_) // while keys and games were fetched
        return messages;
    core_.emit(events::messages_new, messages);
    core_.emit(events::messages_changed);
    return messages;
}

void MessageLine::take_signals(std::vector<CallSignal> signals)
{
    for (auto& signal : signals) {
        if (signal.kind == "remote")
            phone_.take(signal);
        else if (signal.kind == "link")
            link_poll_announced(core_);
        else if (auto checked = checked_call_signal(core_, std::move(signal)); checked && !account_left_)
            core_.connection->call_signal_came.emit(*checked);
    }
}

}
