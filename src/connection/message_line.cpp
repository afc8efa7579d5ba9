#include "connection/message_line.h"

#include <algorithm>

#include "api/device.h"
#include "api/messages.h"
#include "base/argument.h"
#include "base/text.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "library/library.h"
#include "platform/network.h"

namespace pexlo {

namespace {

constexpr Milliseconds without_account = Seconds(5);
constexpr Seconds longest_poll(15);
constexpr Milliseconds hardly_held = Seconds(2), after_hardly_held = Seconds(3);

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

bool is_call_signal(const CallSignal& signal)
{
    constexpr std::string_view kinds[] = {"invite", "accept", "decline",   "cancel", "hangup",
                                          "offer",  "answer", "candidate", "busy",   "state"};
    return validate_username(signal.from) && is_reference_text(signal.callId) && signal.callId.size() >= 8 &&
           std::ranges::count(kinds, signal.kind);
}

}

MessageLine::MessageLine(Core& core) : core_(core)
{
    core.app->settings_changed.listen([this](const Settings& before, const Settings& now) {
        if (now.phoneRemote != before.phoneRemote && core_.api->has_token())
            core_.run([this] { tell_about_phone(); });
    });
    core.signed_out.listen([this] { account_left_ = true; });
}

void MessageLine::begin()
{
    core_.run([this] {
        if (core_.connection->await_account())
            tell_about_pc();
        while (core_.clock->wait(turn()))
            ;
    });
}

void MessageLine::tell_about_pc()
{
    tell_about_phone();
    (void)core_.api->send({.method = "PUT",
                           .path = "/app/device/specs",
                           .body = device_specs(core_.system),
                           .keep_session = true});
}

void MessageLine::tell_about_phone()
{
    std::scoped_lock lock(telling_);
    bool allowed = core_.app->settings.copy().phoneRemote;
    (void)api_remote_allowed(*core_.api, allowed);
    (void)api_device_wake(*core_.api,
                          allowed ? wake_addresses(*core_.system.network) : std::vector<std::string>());
}

Milliseconds MessageLine::turn()
{
    if (account_left_.exchange(false))
        cursors_.reset();
    if (!core_.api->has_token())
        return without_account;
    auto wait = cursors_ ? poll() : fetch_inbox();
    // A failure of the last account's request says nothing about the next one's.
    return account_left_ ? Milliseconds(0) : wait;
}

Milliseconds MessageLine::fetch_inbox()
{
    auto inbox = api_messages_inbox(*core_.api, /* keep_session */ false);
    if (!inbox)
        return pause_.after(inbox.error());
    pause_.answered();
    cursors_ = {inbox->cursor, inbox->signalCursor};
    core_.connection->store_chat_summaries(inbox->items);
    setup_e2e_keys(core_);
    link_poll_announced(core_);
    purge_old_sealed_file_records(core_);
    core_.emit_changed("messages:changed");
    return Milliseconds(0);
}

Milliseconds MessageLine::poll()
{
    auto started = core_.clock->uptime();
    auto news = core_.api->fetch<MessagePoll>({.path = "/app/messages/poll",
                                               .query = {{"after", std::to_string(cursors_->messages)},
                                                         {"sig", std::to_string(cursors_->signals)},
                                                         {"wait", std::to_string(longest_poll.count())}},
                                               .time_out = longest_poll + Seconds(15)});
    if (!news)
        return pause_.after(news.error());
    pause_.answered();
    cursors_ = {news->cursor, std::max(cursors_->signals, news->signalCursor)};
    bool empty = news->items.empty() && news->signals.empty();
    take(*news);
    // A service that does not hold requests is not asked without end.
    return empty && core_.clock->uptime() - started < hardly_held ? jittered(after_hardly_held)
                                                                  : Milliseconds(0);
}

void MessageLine::take(MessagePoll& news)
{
    if (!news.items.empty())
        core_.emit_changed("messages:changed");
    take_signals(std::move(news.signals));
}

void MessageLine::take_signals(std::vector<CallSignal> signals)
{
    for (auto& signal : signals) {
        if (signal.kind == "link")
            link_poll_announced(core_);
        // Offers and answers pass once they can be verified.
        else if (is_call_signal(signal) && signal.kind != "offer" && signal.kind != "answer")
            core_.connection->call_signal_came.emit(signal);
    }
}

}
