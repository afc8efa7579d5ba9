#include "calls/calls.h"

#include <algorithm>
#include <future>

#include "api/messages.h"
#include "connection/connection.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr Seconds ring_time(45), signal_lifetime(120), longest_call(86'400);
constexpr std::size_t most_queued = 300;

// An offer means that another PC of this account has answered.
bool ends_ringing(std::string_view kind)
{
    return kind == "busy" || kind == "offer" || kind == "cancel" || kind == "hangup" || kind == "decline";
}

}

std::optional<std::string> Calls::talking_to()
{
    auto state = state_.lock();
    return state->active ? std::optional(state->active->username) : std::nullopt;
}

void Calls::take(const CallSignal& signal)
{
    if (signal.kind == "invite")
        return ring(signal);
    if (signal.kind == "accept")
        state_.with([&](State& state) {
            if (state.active && state.active->id == signal.callId && state.active->username == signal.from)
                state.active->accepted_at = state.active->accepted_at.value_or(core_.clock->uptime());
        });
    pass_on(signal);
    if (ends_ringing(signal.kind))
        end_ringing(signal.from, signal.callId);
}

Result<> Calls::answer(const std::string& call_id, bool accept)
{
    auto call = ringing();
    if (!call || call->callId != call_id)
        return rejected(404);
    bool taken = state_.with([&](State& state) {
        if (!state.ringing || state.ringing->callId != call_id)
            return false;
        state.ringing.reset();
        if (accept)
            state.accepted = Call{call->username, call_id};
        else
            state.queues.erase(call->username);
        return true;
    });
    if (!taken)
        return rejected(404);
    core_.system.sound->stop_playing();
    core_.toasts->close_call();

    if (!accept) {
        drop_prepared_window(call->username);
        core_.emit("call:declined", call_id);
        send(call->username, call_id, "decline");
        (void)api_call_record(*core_.api, call->username, "declined", 0, call_id, true);
        return {};
    }
    if (auto opened = core_.windows->open_call(call->username, call->displayName, "answer"); !opened) {
        window_closed(call_window_label(call->username));
        return opened;
    }
    emit_to_window(call->username, "call:accepted", to_json(call_id));
    return {};
}

CallDrain Calls::drain(const std::string& username)
{
    auto now = core_.clock->uptime();
    return state_.with([&](State& state) {
        CallDrain drained;
        if (auto queue = state.queues.extract(username))
            for (auto& [came, signal] : queue.mapped())
                if (now - came < signal_lifetime)
                    drained.signals.push_back(std::move(signal));
        if (state.accepted && state.accepted->username == username)
            drained.accepted = std::exchange(state.accepted, std::nullopt)->id;
        // This window may be closed while the call still rings, and the next one needs the invitation too.
        for (const auto& signal : drained.signals)
            if (state.ringing && state.ringing->callId == signal.callId && signal.kind == "invite")
                state.queues[username].push_back({now, signal});
        return drained;
    });
}

void Calls::set_active(const std::string& username, const std::optional<std::string>& call_id)
{
    auto before = state_.with([&](State& state) {
        if (state.accepted && state.accepted->id == call_id)
            state.accepted.reset();
        if (!call_id && !state.ringing)
            state.queues.erase(username);
        return std::exchange(state.active, call_id ? std::optional(Call{username, *call_id}) : std::nullopt);
    });
    if (before && before->username != username)
        tell_active(before->username, false);
    tell_active(username, call_id.has_value());
    // Who makes a call while another one rings is busy from then on.
    if (auto other = ringing(); call_id && other && end_ringing(other->username, other->callId))
        core_.run([this, other] { send(other->username, other->callId, "busy"); });
}

void Calls::note_invited(const std::string& call_id)
{
    if (auto state = state_.lock(); state->active && state->active->id == call_id)
        state->active->record_owed = true;
}

void Calls::note_recorded(const std::string& call_id)
{
    if (auto state = state_.lock(); state->active && state->active->id == call_id)
        state->active->record_owed = false;
}

void Calls::window_closed(std::string_view label)
{
    auto is_its = [&](const std::string& username) { return call_window_label(username) == label; };
    auto call = state_.with([&](State& state) -> std::optional<Call> {
        std::erase_if(state.queues, [&](const auto& queue) {
            return is_its(queue.first) && !(state.ringing && state.ringing->username == queue.first);
        });
        for (auto* slot : {&state.active, &state.accepted})
            if (*slot && is_its((*slot)->username))
                return std::exchange(*slot, std::nullopt);
        return std::nullopt;
    });
    if (!call)
        return;
    tell_active(call->username, false);
    core_.system.sound->stop_playing();
    core_.run([this, call] { hang_up(*call); });
}

void Calls::hang_up_before_the_end()
{
    constexpr Milliseconds patience(1500);
    auto call = std::exchange(state_.lock()->active, std::nullopt);
    if (!call)
        return;
    auto done = std::make_shared<std::promise<void>>();
    core_.run([this, call, done] {
        hang_up(*call);
        done->set_value();
    });
    done->get_future().wait_for(patience);
}

// Only the other side is told: without the service nobody is signed out, and the two talk on.
void Calls::hang_up_before_signing_out()
{
    auto call = state_.lock()->active;
    if (call)
        hang_up(*call);
}

void Calls::forget_account()
{
    auto was = state_.exchange({});
    if (was.ringing || was.active)
        core_.system.sound->stop_playing();
    core_.toasts->close_call();
    if (was.active)
        tell_active(was.active->username, false);
    core_.shell.post([this] {
        for (const auto& window : core_.shell.windows())
            if (is_call_window(window->label()))
                window->destroy();
    });
}

void Calls::ring(const CallSignal& invitation)
{
    auto caller = core_.connection->resolve_person(invitation.from);
    if (!core_.api->has_token())
        return; // signed out meanwhile
    CallToast call{invitation.callId, invitation.from, caller.displayName, caller.avatarUrl};
    auto in_the_way = state_.with([&](State& state) -> std::optional<std::string> {
        if (state.ringing)
            return state.ringing->callId;
        if (const auto& other = state.active ? state.active : state.accepted)
            return other->id;
        state.ringing = call;
        return std::nullopt;
    });
    if (in_the_way == call.callId)
        return;
    if (in_the_way)
        return send(call.username, call.callId, "busy");

    play_tone(*core_.system.sound, Tone::Ring);
    pass_on(invitation);
    core_.run([this, call] { watch_ringing(call); });
}

// Shows the note as soon as the screen allows it, and gives up in time.
void Calls::watch_ringing(const CallToast& call)
{
    auto end = core_.clock->uptime() + ring_time;
    while (core_.toasts->blocked() && rings(call.callId) && core_.clock->uptime() < end)
        if (!core_.clock->wait(Milliseconds(500)))
            return;
    if (rings(call.callId)) {
        core_.toasts->show_call();
        // It may have ended just now, and found no note to take away.
        if (!ringing())
            core_.toasts->close_call();
        core_.shell.post([this, call] {
            if (rings(call.callId))
                core_.windows->prepare_call(call.username, call.displayName);
        });
    }
    if (core_.clock->wait(end - core_.clock->uptime()))
        end_ringing(call.username, call.callId);
}

bool Calls::rings(const std::string& call_id)
{
    auto call = ringing();
    return call && call->callId == call_id;
}

bool Calls::end_ringing(const std::string& username, const std::string& call_id)
{
    bool rang = state_.with([&](State& state) {
        if (!state.ringing || state.ringing->callId != call_id || state.ringing->username != username)
            return false;
        state.ringing.reset();
        // A window that is opened to call back would find the invitation, and ring.
        state.queues.erase(username);
        return true;
    });
    if (rang) {
        core_.system.sound->stop_playing();
        core_.toasts->close_call();
        drop_prepared_window(username);
        core_.emit("call:ringing-ended", call_id);
    }
    return rang;
}

void Calls::drop_prepared_window(const std::string& username)
{
    core_.shell.post([this, username] { core_.windows->drop_prepared_call(username); });
}

// A window may be there and not listen yet, so the signal is queued too; the page knows those it has seen.
void Calls::pass_on(const CallSignal& signal)
{
    auto now = core_.clock->uptime();
    state_.with([&](State& state) {
        for (auto& [sender, queue] : state.queues)
            std::erase_if(queue, [&](const Queued& queued) { return now - queued.came >= signal_lifetime; });
        std::erase_if(state.queues, [](const auto& queue) { return queue.second.empty(); });
        auto& queue = state.queues[signal.from];
        if (queue.size() >= most_queued)
            queue.pop_front();
        queue.push_back({now, signal});
    });
    emit_to_window(signal.from, "call:signal", to_json(signal));
}

void Calls::emit_to_window(const std::string& username, std::string_view event, std::string_view payload)
{
    if (auto window = core_.shell.find(call_window_label(username)))
        window->emit(event, payload);
}

void Calls::tell_active(const std::string& username, bool active)
{
    core_.emit("call:active", json{{"active", active}, {"username", username}});
    core_.windows->set_at_work(call_window_label(username), "call", active);
}

void Calls::hang_up(const Call& call)
{
    auto lasted = call.accepted_at ? core_.clock->uptime() - *call.accepted_at : Milliseconds(0);
    send(call.username, call.id, "hangup");
    if (call.record_owed)
        (void)api_call_record(*core_.api, call.username, call.accepted_at ? "ended" : "missed",
                              std::min(std::chrono::floor<Seconds>(lasted), longest_call).count(), call.id,
                              true);
}

void Calls::send(const std::string& to, const std::string& call_id, const std::string& kind)
{
    (void)api_call_signal(*core_.api, to, call_id, kind, std::nullopt, true);
}

void make_calls(Core& core)
{
    core.calls = std::make_shared<Calls>(core);
    core.connection->call_signal_came.listen([&core](const CallSignal& signal) { core.calls->take(signal); });
    core.windows->happened.listen([&core](const WindowEvent& event) {
        if (event.kind == WindowEvent::Kind::Destroyed && is_call_window(event.label))
            core.calls->window_closed(event.label);
    });
    core.connection->signing_out.listen([&core] { core.calls->hang_up_before_signing_out(); });
    core.signed_out.listen([&core] { core.calls->forget_account(); });
    core.ending.listen([&core] {
        core.calls->keys.let_go();
        core.calls->hang_up_before_the_end();
    });
}

void begin_calls(Core& core)
{
    core.calls->keys.restore();
}

}
