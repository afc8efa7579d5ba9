/*
 * Keeps this PC open to viewers and runs one session at a time. keep_listening() opens and closes
 * the port to match `state_`; other methods change that state and ring `switched_` to wake it.
 * keep_registered() tells the service about an open port. A caller's ticket goes from the listener
 * to check_ticket(), which asks the service about it and then hands the new line to serve(), where
 * the session runs to its end. Changes reach the main window through emit_state().
 */
#include "link/link.h"

#include <algorithm>

#include "api/client.h"
#include "base/json_members.h"
#include "base/kept_record.h"
#include "base/memory.h"
#include "base/thread_name.h"
#include "clips/clips.h"
#include "connection/connection.h"
#include "link/session.h"
#include "platform/gamepads.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr std::uint16_t usual_port = 47770;
constexpr int most_tickets_in_check = 16;

// The variable replaces the whole address, port included; without it the PC listens on all its
// IPv4 interfaces.
std::string listening_address()
{
    const char* named = std::getenv("PEXLO_LINK_ADDRESS");
    return named ? named : fmt::format("0.0.0.0:{}", usual_port);
}

}

LinkHost::LinkHost(Core& core, const Path& folder)
    : registration(core)
    , core_(core)
    , prefs_file_(folder / "link.json")
    , prefs_(load_record<LinkPrefs>(prefs_file_))
    , state_({.enabled = prefs().enabled})
{
    // Without this ring, the listening loop could sleep for up to an hour before it sees the
    // token.
    core.signed_in.listen([this] { core_.clock->ring(switched_); });
}

LinkHostStatus LinkHost::status() const
{
    auto state = state_.copy();
    auto chosen = prefs();
    const auto& encoder = core_.clips->encoder;
    bool installed = encoder.is_installed();
    auto usable = encoder.known_usable();
    // `enabled` is whether the host is on now, `automatic` what is remembered; they part when
    // grant() or make_reachable() switches it on.
    return {
        .enabled = state.enabled,
        .automatic = chosen.enabled,
        .quality = chosen.quality,
        .pointer = chosen.pointer,
        .sound = chosen.sound,
        .pointerNow = state.session.pointer_now,
        .controllerSupport = core_.system.gamepads->allowed(),
        .running = state.listener != nullptr,
        .port = state.listener ? state.listener->port() : usual_port,
        .addresses = addresses_of(core_, state.listener.get()),
        .encoderInstalled = installed,
        .installing = encoder.is_installing(),
        .encoder = installed && !usable.empty() ? std::optional(encoder.label(usable.front())) : std::nullopt,
        .source = source_by_now(),
        .viewer = state.session.viewer,
        .streaming = state.session.streaming,
        .virtualController = state.session.virtual_controller,
        .error = state.error,
    };
}

void LinkHost::emit_state()
{
    // Read on the window thread, so that no older state overtakes a newer one.
    core_.shell.post([this] { core_.windows->tell_main(events::link_state, status()); });
}

void LinkHost::change_prefs(const std::function<void(LinkPrefs&)>& change)
{
    prefs_.with(change);
    core_.run([this] {
        // The preferences are read under the lock, not when the task was made, so of two quick
        // changes the later write cannot put older values back.
        std::scoped_lock in_order(saving_);
        (void)save_record(prefs_file_, prefs(), JsonWriter::Layout::Indented);
    });
    emit_state();
}

void LinkHost::set_source(Source source)
{
    auto monitors = core_.system.screens->monitors();
    const auto* screen = std::get_if<ScreenSource>(&source);
    // A monitor other than the primary one is also remembered by name, as its number may change.
    // For the primary one, a window or a number without a monitor the name stays empty.
    bool is_other = screen && screen->n < monitors.size() && !monitors[screen->n].primary;
    change_prefs([&](LinkPrefs& prefs) {
        prefs.monitorName = is_other ? monitors[screen->n].name : "";
        prefs.source = source;
    });
    // Raised after the change, so that whoever sees a new count finds the new source.
    ++source_choices_;
}

Source LinkHost::source_by_now() const
{
    auto chosen = prefs();
    if (auto* screen = std::get_if<ScreenSource>(&chosen.source); screen && !chosen.monitorName.empty()) {
        auto monitors = core_.system.screens->monitors();
        auto named = std::ranges::find(monitors, chosen.monitorName, &ScreenMonitor::name);
        // Finds the monitor's present number: one chosen as number 2 may now be number 1. If it is
        // gone, this gives the count of monitors, a number that none has, so that no other screen
        // is shown in its place.
        screen->n = static_cast<std::uint32_t>(named - monitors.begin());
    }
    return chosen.source;
}

bool LinkHost::set_enabled(bool on)
{
    // The lock ends with this statement, which disconnect() relies on when it reads the state
    // again. The old value lets grant() tell whether there was anything to switch off.
    bool was = std::exchange(state_.lock()->enabled, on);
    if (!on)
        disconnect();
    core_.clock->ring(switched_);
    emit_state();
    return was;
}

Result<> LinkHost::make_reachable()
{
    // Without a token the listening loop opens no port, and await_port() would wait in vain.
    if (!core_.api->has_token())
        return unpaired();
    set_enabled(true);
    return registration.tell_service(TRY(await_port()));
}

void LinkHost::disconnect()
{
    // Works on a copy, so the lock is not held while the line ends.
    if (auto line = state_.copy().line)
        line->end();
}

void LinkHost::forget_account()
{
    state_.with([enabled = prefs().enabled](State& state) {
        // The count makes the listening loop close the port even if the next account has signed in
        // before it looks, and makes check_ticket() drop a ticket that was asked about for the old
        // one.
        ++state.sign_outs;
        state.enabled = enabled; // not as that account's phone or TV left it
    });
    registration.forget_account();
    disconnect();
    core_.clock->ring(switched_);
    emit_state();
}

void LinkHost::grant(LinkWish& wish)
{
    using enum LinkWish::Action;
    using enum LinkWish::Outcome;
    wish.outcome = Done;
    if (wish.action == SoundOn || wish.action == SoundOff) {
        change_prefs([&](LinkPrefs& prefs) { prefs.sound = wish.action == SoundOn; });
    } else if (wish.action == SwitchOff) {
        // Switching off asks for no encoder. For switching on, the encoder comes first, so that a
        // PC that cannot encode is not opened.
        wish.outcome = set_enabled(false) ? Done : WasOff;
    } else if (!encoder_kind()) {
        wish.outcome = NoEncoder;
    } else {
        set_enabled(true);
        wish.outcome = await_port() ? Done : NotListening;
    }
}

// Takes the first usable encoder. This may have to try them, which is slow; status() asks for the
// known ones instead.
std::optional<EncoderKind> LinkHost::encoder_kind()
{
    auto& encoder = core_.clips->encoder;
    auto usable = encoder.is_installed() ? encoder.usable() : std::vector<EncoderKind>();
    return usable.empty() ? std::nullopt : std::optional(usable.front());
}

void LinkHost::report(const LinkSessionState& report)
{
    auto facts = [](const LinkSessionState& of) {
        return std::tuple(of.viewer.has_value(), of.streaming, of.pointer_now, of.virtual_controller);
    };
    auto before = std::exchange(state_.lock()->session, report);
    // The new report is stored in any case, but the window hears of it just when one of these four
    // facts changes. One viewer after another still shows, because serve() reports an empty
    // session in between.
    if (facts(before) != facts(report))
        emit_state();
}

void LinkHost::keep_listening()
{
    name_thread("pexlo-linkport");
    // Nothing tells of a port that has become free.
    auto pause = [this] { return state_.copy().error ? Milliseconds(Seconds(2)) : Milliseconds(Hours(1)); };
    std::uint64_t sign_outs = 0;
    // The first look comes before the first wait, so a host that starts enabled opens its port at
    // once.
    do {
        auto state = state_.copy();
        bool wanted = state.enabled && core_.api->has_token();
        // The next account's service is to hear of this PC too.
        if (std::exchange(sign_outs, state.sign_outs) != state.sign_outs || !wanted)
            close_port();
        else if (!state.listener)
            open_port();
    } while (core_.clock->wait(pause(), switched_) != Clock::Woke::Stopping);
    close_port();
}

void LinkHost::keep_registered()
{
    name_thread("pexlo-linkhost");
    // Ringing `opened_` brings the first report as soon as a port opens; after that it is repeated
    // each minute, which also makes up for one that failed.
    while (core_.clock->wait(Minutes(1), opened_) != Clock::Woke::Stopping)
        if (auto listener = state_.copy().listener) {
            (void)registration.tell_service(listener);
            (void)registration.read_devices();
        }
}

void LinkHost::open_port()
{
    auto opened = open_listener(listening_address(),
                                {
                                    .knocked =
                                        [this](CallerId caller, std::string message) {
                                            // Checking a ticket waits for the service and then
                                            // serves the whole session, so it gets a task of its
                                            // own and does not hold up the listener.
                                            core_.run([this, caller, message = std::move(message)] {
                                                check_ticket(caller, message);
                                            });
                                        },
                                    .spoke =
                                        [this](CallerId caller, std::string message) {
                                            // Messages from callers other than the present viewer
                                            // are dropped.
                                            if (auto line = line_of(caller))
                                                line->deliver(SessionLine::Kind::Message, std::move(message));
                                        },
                                    .left =
                                        [this](CallerId caller) {
                                            if (auto line = line_of(caller))
                                                line->end();
                                        },
                                });
    auto error = opened ? std::nullopt : std::optional(opened.error().message());
    bool same_error = state_.with([&](State& state) {
        state.listener = opened.value_or(nullptr);
        // While the port stays taken, this is tried about every two seconds; the window is told of
        // the first failure and not of the same one again.
        return std::exchange(state.error, error) == error;
    });
    if (opened || !same_error)
        emit_state();
    if (!opened)
        return;
    // Wakes keep_registered().
    core_.clock->ring(opened_);
    // Trying the encoders takes five programs and most of the processor: the window goes first.
    core_.run([this] {
        // The wait gives false when the program is stopping, and the encoders are then left alone.
        if (core_.clock->wait(Seconds(3)) && encoder_kind())
            emit_state();
    });
}

void LinkHost::close_port()
{
    // Taken out of the state before it is closed, so that nobody is handed a listener on its way
    // out.
    auto [listener, error] = state_.with([](State& state) {
        return std::pair(std::exchange(state.listener, nullptr), std::exchange(state.error, std::nullopt));
    });
    disconnect();
    if (listener)
        listener->close();
    if ((listener || error) && !core_.clock->stopping())
        emit_state();
}

Result<std::shared_ptr<Listener>> LinkHost::await_port()
{
    for (int looks = 0;; ++looks) {
        auto state = state_.copy();
        if (state.listener)
            return state.listener;
        // Thirty waits of 200 ms give the listening loop about six seconds. If the port could not
        // be opened, its error is the answer, otherwise the general sentence.
        if (looks == 30 || !core_.clock->wait(Milliseconds(200)))
            return said(state.error.value_or("Pexlo Link could not be switched on."));
    }
}

void LinkHost::check_ticket(CallerId caller, std::string_view text)
{
    // Kept to compare with once the service has answered, as much can change meanwhile.
    auto before = state_.copy();
    if (!before.listener)
        return;
    auto message = read_json(text);
    auto ticket = text_member(message, "type") == "ticket" ? text_member(message, "ticket") : std::nullopt;
    Result<LinkAsking> viewer = rejected(400);
    // Whatever the service answers about a stranger's ticket signs nobody out.
    if (++tickets_in_check_ <= most_tickets_in_check && ticket)
        viewer = core_.api->fetch<LinkAsking>({.unauthorized = Unauthorized::IsRejected,
                                               .method = "POST",
                                               .path = "/app/link/accept",
                                               .body = {{"ticket", *ticket}}});
    --tickets_in_check_;
    if (!viewer)
        return before.listener->hang_up(caller);

    auto line = std::make_shared<SessionLine>(before.listener, caller);
    auto replaced = state_.with([&](State& state) {
        // If the host was switched off, the port changed or the account left during the check, the
        // new line is not stored but returned itself. So `replaced` is the earlier line, null if
        // there was none, or this very line when it came too late.
        bool still =
            state.enabled && state.listener == before.listener && state.sign_outs == before.sign_outs;
        return still ? std::exchange(state.line, line) : line;
    });
    if (replaced)
        replaced->end();
    if (replaced == line)
        return;
    // The caller is admitted after its line is stored, so that line_of() finds it for the first
    // message.
    before.listener->admit(caller);
    serve(line, *viewer);
}

void LinkHost::serve(const std::shared_ptr<SessionLine>& line, const LinkAsking& viewer)
{
    // Waits until the session before has left its loop; check_ticket() has already ended that
    // one's line.
    std::scoped_lock after_the_last(serving_);
    link_session_loop(core_, line, viewer);
    return_unused_memory();
    state_.with([&](State& state) {
        // A newer viewer may have put its own line here, which must stay.
        if (state.line == line)
            state.line.reset();
    });
    if (!core_.clock->stopping())
        report({});
}

std::shared_ptr<SessionLine> LinkHost::line_of(CallerId caller)
{
    auto line = state_.lock()->line;
    // Null unless this caller is the present viewer, which keeps a replaced one from ending the
    // new session.
    return line && line->caller == caller ? line : nullptr;
}

void make_link(Core& core)
{
    core.link = std::make_shared<LinkHost>(core, core.module_data_folder("link"));
    core.signed_out.listen([&core] { core.link->forget_account(); });
    core.connection->phone_wished.listen([&core](LinkWish& wish) { core.link->grant(wish); });
}

// Needs make_link() to have run, since both loops use `core.link`. Each occupies its task until
// the clock stops.
void begin_link(Core& core)
{
    core.run([&core] { core.link->keep_listening(); });
    core.run([&core] { core.link->keep_registered(); });
}

}
