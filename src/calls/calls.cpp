#include "calls/calls.h"

#include <algorithm>

#include "base/random.h"
#include "calls/requests.h"
#include "connection/connection.h"
#include "connection/people.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr Seconds ring_time(45), signal_lifetime(120), longest_call(86'400);
constexpr std::size_t most_queued = 300;

// Goes with an "accept", as JSON like any payload: the caller's offers, which all PCs of this account hear,
// name the one taken.
const std::string& this_pc()
{
    static const auto name = to_json(random_uuid().value_or(""));
    return name;
}

// Callers with an earlier version name none.
bool is_for_another_pc(const CallSignal& offer)
{
    auto payload = read_json(offer.payload.value_or(""));
    return payload.is_object() && payload.value("accepted", json(this_pc())) != this_pc();
}

// An offer means that another PC of this account has answered.
bool ends_ringing(std::string_view kind)
{
    return kind == "busy" || kind == "offer" || kind == "cancel" || kind == "hangup" || kind == "decline";
}

// A service that does not answer is asked again after 1, 2 and 4 s, for as long as that is of use.
Result<> insist(Clock& clock, const std::function<Result<>()>& ask,
                const std::function<bool()>& is_of_use = {})
{
    for (auto pause : {Seconds(1), Seconds(2), Seconds(4)}) {
        auto done = ask();
        if (done || done.error().kind() != Error::Kind::Offline || !clock.wait(pause) ||
            (is_of_use && !is_of_use()))
            return done;
    }
    return ask();
}

}

void Calls::Call::hear(std::string_view kind)
{
    if (kind == "accept" && !incoming)
        answered = true;
    else if (kind == "hangup" ||
             (incoming ? kind == "cancel" : !answered && (kind == "decline" || kind == "busy")))
        ended_with = kind;
}

std::optional<std::string> Calls::talking_to()
{
    auto state = state_.lock();
    return state->active ? std::optional(state->active->username) : std::nullopt;
}

Result<> Calls::open(const std::string& username, const std::string& mode)
{
    if (talking_to().value_or(username) != username)
        return said("A call with somebody else is on.");
    // The window of the last call may still be there: it begins the next one.
    if (core_.shell.find(call_window_label(username))) {
        state_.lock()->wanted = {username, mode, core_.clock->uptime()};
        emit_to_window(username, events::call_wanted, mode);
    }
    auto person = core_.connection->people->known(username);
    return core_.windows->open_call(username, person ? person->displayName : username, mode);
}

void Calls::take(const CallSignal& came)
{
    if (came.kind == "invite")
        return ring(came);
    auto signal = came;
    state_.with([&](State& state) {
        for (auto* slot : {&state.active, &state.accepted})
            if (auto& call = *slot; call && call->id == signal.callId && call->username == signal.from) {
                // Another PC was quicker. If this one took part all the same, it would disturb the line.
                if (signal.kind == "offer" && call->incoming &&
                    (!call->answered || is_for_another_pc(signal)))
                    signal.kind = "cancel"; // the payload tells the page why
                call->hear(signal.kind);
            }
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
            state.accepted = Call{.username = call->username, .id = call_id, .incoming = true};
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
        core_.emit(events::call_declined, call_id);
        finish({.username = call->username, .id = call_id, .incoming = true});
        return {};
    }
    if (auto opened = core_.windows->open_call(call->username, call->displayName, "answer"); !opened) {
        window_closed(call_window_label(call->username));
        return opened;
    }
    emit_to_window(call->username, events::call_accepted, call_id);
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
    auto before = state_.with([&](State& state) -> std::optional<Call> {
        // Another call has taken its place, which goes on.
        if (!call_id && state.active && state.active->username != username)
            return std::nullopt;
        std::optional<Call> now;
        if (call_id)
            now = Call{.username = username, .id = *call_id, .incoming = state.rang == call_id};
        if (state.accepted && state.accepted->id == call_id)
            now = std::exchange(state.accepted, std::nullopt);
        // Its page has heard what came so far. If it crashes and comes back, no old invitation may ring
        // there.
        if (!state.ringing)
            state.queues.erase(username);
        return std::exchange(state.active, now);
    });
    if (before && before->username != username) {
        // Its page would go on, with an open microphone.
        emit_to_window(before->username, events::call_signal,
                       CallSignal{.id = -core_.clock->uptime().count(),
                                  .from = before->username,
                                  .callId = before->id,
                                  .kind = "hangup"});
        tell_active(before->username, false);
    }
    if (before)
        core_.run([this, before] { finish(*before); });
    tell_active(username, call_id.has_value());
    // Who makes a call while another one rings is busy from then on.
    if (auto other = ringing(); call_id && other && end_ringing(other->username, other->callId))
        turn_away(*other);
}

void Calls::note_connected()
{
    if (auto state = state_.lock(); state->active)
        state->active->connected_at = core_.clock->uptime();
}

Result<> Calls::say(const std::string& to, const std::string& call_id, const std::string& kind,
                    const std::optional<std::string>& payload)
{
    auto is_on = [&](const State& state) {
        return state.active && state.active->id == call_id && state.active->ended_with.empty();
    };
    std::promise<void> settled;
    if (auto state = state_.lock(); is_on(*state)) {
        state->active->answered |= kind == "accept";
        if (kind == "invite")
            state->active->invited = settled.get_future().share();
    } else if (kind == "invite") {
        return rejected(404); // it was given up before anybody heard of it
    }
    auto said = insist(
        *core_.clock,
        [&] {
            return send_call_signal(*core_.api, to, call_id, kind, kind == "accept" ? this_pc() : payload,
                                    Unauthorized::SignsOut);
        },
        [&] { return is_on(*state_.lock()); });
    settled.set_value();
    return said;
}

void Calls::window_closed(std::string_view label)
{
    auto is_its = [&](const std::string& username) { return call_window_label(username) == label; };
    // Nobody closes a window so soon after asking it for a call: it was closing by itself.
    constexpr Milliseconds moment(500);
    if (auto wish = std::exchange(state_.lock()->wanted, {});
        is_its(wish.username) && core_.clock->uptime() - wish.came < moment)
        core_.run([this, wish] { (void)open(wish.username, wish.mode); });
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
    core_.run([this, call] { finish(*call); });
}

void Calls::hang_up_before_the_end()
{
    constexpr Milliseconds patience(1500);
    auto call = std::exchange(state_.lock()->active, std::nullopt);
    if (!call)
        return;
    auto done = std::make_shared<std::promise<void>>();
    core_.run([this, call, done] {
        finish(*call);
        done->set_value();
    });
    done->get_future().wait_for(patience);
}

// Only the other side is told: without the service nobody is signed out, and the two talk on.
void Calls::hang_up_before_signing_out()
{
    auto call = state_.lock()->active;
    if (call)
        finish(*call, Attempts::One);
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
    CallToast call{.callId = invitation.callId, .username = invitation.from};
    auto in_the_way = state_.with([&](State& state) -> std::optional<std::string> {
        if (state.rang == call.callId)
            return state.rang;
        if (state.ringing)
            return state.ringing->callId;
        for (const auto* other : {&state.active, &state.accepted})
            if (*other && (*other)->ended_with.empty())
                return (*other)->id;
        state.rang = call.callId;
        state.ringing = call;
        return std::nullopt;
    });
    if (in_the_way == call.callId)
        return;
    if (in_the_way)
        return turn_away(call);
    pass_on(invitation);
    core_.run([this, call] { watch_ringing(call); });
}

// Rings and shows the note as soon as it is known who calls and the screen allows it, and gives up in time.
void Calls::watch_ringing(CallToast call)
{
    auto end = core_.clock->uptime() + ring_time;
    auto caller = core_.connection->people->resolve(call.username);
    call.displayName = caller.displayName;
    call.avatarUrl = caller.avatarUrl;
    if (!state_.with([&](State& state) {
            if (!state.ringing || state.ringing->callId != call.callId)
                return false;
            state.ringing = call;
            return true;
        }))
        return;
    play_tone(*core_.system.sound, Tone::Ring);
    if (!rings(call.callId)) // it has ended just now
        core_.system.sound->stop_playing();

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
        core_.emit(events::call_ringing_ended, call_id);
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
    emit_to_window(signal.from, events::call_signal, signal);
}

template <class Payload>
void Calls::emit_to_window(const std::string& username, const Event<Payload>& event, const Payload& payload)
{
    if (auto window = core_.shell.find(call_window_label(username)))
        window->emit(event, payload);
}

void Calls::tell_active(const std::string& username, bool active)
{
    core_.emit(events::call_active, CallActive{.active = active, .username = username});
    core_.windows->set_at_work(call_window_label(username), "call", active);
}

// Says and writes what is still missing when a call is over. Who called writes it into the conversation,
// unless it was declined.
void Calls::finish(const Call& call, Attempts attempts)
{
    auto lasted = call.connected_at ? core_.clock->uptime() - *call.connected_at : Milliseconds(0);
    auto ask = [&](const std::function<Result<>()>& request) {
        (void)(attempts == Attempts::One ? request() : insist(*core_.clock, request));
    };
    auto say = [&](const std::string& kind) {
        ask([&] {
            return send_call_signal(*core_.api, call.username, call.id, kind, std::nullopt,
                                    Unauthorized::IsRejected);
        });
    };
    auto record = [&](const std::string& outcome) {
        auto seconds = std::min(std::chrono::floor<Seconds>(lasted), longest_call).count();
        ask([&]() -> Result<> {
            TRY(record_call(*core_.api, call.username, outcome, seconds, call.id, Unauthorized::IsRejected));
            return {};
        });
    };

    if (call.invited.valid()) {
        // Overtaken by its cancellation, the invitation would ring for nobody.
        call.invited.wait();
        // Where one PC has refused, the person's others still ring.
        if (call.ended_with != "hangup")
            say(call.answered ? "hangup" : "cancel");
        if (call.ended_with != "decline")
            record(call.connected_at ? "ended" : "missed");
    } else if (call.incoming && call.ended_with.empty()) {
        say(call.answered ? "hangup" : "decline");
        if (!call.answered)
            record("declined");
    }
}

void Calls::turn_away(const CallToast& call)
{
    core_.run([this, call] {
        (void)insist(*core_.clock, [&] {
            return send_call_signal(*core_.api, call.username, call.callId, "busy", std::nullopt,
                                    Unauthorized::IsRejected);
        });
    });
}

void make_calls(Core& core)
{
    core.calls = std::make_shared<Calls>(core);
    core.connection->call_signal_came.listen([&core](const CallSignal& signal) { core.calls->take(signal); });
    core.windows->happened.listen([&core](const WindowEvent& event) {
        if (event.kind != WindowEvent::Kind::Destroyed)
            return;
        if (is_call_window(event.label))
            core.calls->window_closed(event.label);
        else if (event.label == "main")
            core.calls->keys.end_rest();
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
