/*
 * Joins the overlay's settings, its panel and its voice card to the rest of the program: the key,
 * the running games, the windows, the front window and the account. Pages come in through
 * commands, and each change of the settings passes through `Overlay::change`, which normalizes,
 * applies and then stores it. `make_overlay` builds the object and `begin_overlay` sets it going,
 * in that order.
 */
#include "overlay/overlay.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "calls/calls.h"
#include "core/app_state.h"
#include "library/library.h"
#include "platform/desktop.h"
#include "store/store.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr auto stored_as = "overlay";

// The first choice stands in for an unknown one.
void keep_among(std::string& value, std::initializer_list<std::string_view> choices)
{
    if (std::ranges::find(choices, value) == choices.end())
        value = *choices.begin();
}

void keep_on_screen(std::optional<ScreenPlace>& place)
{
    // NaN has to be ruled out first, as clamping would let it through. A place of [1.5, -0.2]
    // becomes [1, 0]; one with a coordinate that is not finite is dropped altogether.
    if (place && std::isfinite((*place)[0]) && std::isfinite((*place)[1]))
        place = ScreenPlace{std::clamp((*place)[0], 0.0, 1.0), std::clamp((*place)[1], 0.0, 1.0)};
    else
        place.reset();
}

// Both what was stored and what a page sends pass through here, so the rest of the overlay can
// rely on the ranges. An opacity of 5 becomes 30.
OverlaySettings normalized(OverlaySettings settings)
{
    keep_among(settings.side, {"left", "right"});
    keep_among(settings.place, {"top", "middle", "bottom"});
    keep_among(settings.size, {"normal", "small", "large"});
    settings.opacity = std::clamp(settings.opacity, 30u, 100u);
    // Trimmed before it is cut, so spaces in front do not use up the 60 characters.
    settings.panelKey = std::string(first_chars(trim(settings.panelKey), 60));
    keep_on_screen(settings.voiceAt);
    keep_on_screen(settings.notesAt);
    return settings;
}

OverlaySettings stored_settings(Store& store)
{
    return normalized(store.record<OverlaySettings>(stored_as));
}

OverlayView overlay_settings(Core& core)
{
    return core.overlay->view();
}

Result<OverlayView> overlay_settings_set(Core& core, OverlaySettings wanted)
{
    // Replaces all settings at once: a place that `wanted` leaves out is cleared. `overlay_layout`
    // changes the places alone.
    return core.overlay->change([&](OverlaySettings& settings) { settings = wanted; });
}

Result<OverlayView> overlay_layout(Core& core, const WindowPtr& window, std::optional<ScreenPlace> voice,
                                   std::optional<ScreenPlace> notes, std::optional<bool> reset)
{
    if (window->label() != PanelWindow::label)
        return rejected(400);
    return core.overlay->change([&](OverlaySettings& settings) {
        // A place that was not sent stays as it is, unless `reset` is set, which clears it. A
        // place sent together with `reset` is taken.
        if (voice || reset.value_or(false))
            settings.voiceAt = voice;
        if (notes || reset.value_or(false))
            settings.notesAt = notes;
    });
}

// No game has the screen to itself here, so `screenTaken` stays false.
OverlayPanel overlay_panel(Core& core)
{
    OverlayPanel panel{.playing = core.app->playing.copy(),
                       .settings = core.overlay->settings.copy(),
                       .noteLeft = core.toasts->style.copy().left};
    panel.key = panel.settings.panelKey;
    if (panel.playing)
        panel.minutes = minutes_played(core, panel.playing->key);
    // After the library, which takes a while: the answer must not undo an event that has overtaken it.
    panel.voice = core.overlay->card.voice();
    return panel;
}

void overlay_close(Core& core)
{
    core.overlay->panel.close();
}

Result<> overlay_voice(Core& core, const WindowPtr& window, std::optional<VoiceShown> voice)
{
    // Only the main window and call windows can carry a voice. It is kept under the window's
    // label, so it can be taken away when that window is destroyed.
    if (window->label() != "main" && !is_call_window(window->label()))
        return rejected(403);
    core.overlay->card.set_voice(window->label(), std::move(voice));
    return {};
}

// The page that carries the voice takes the panel's buttons as it takes the keys.
Result<> overlay_voice_do(Core& core, std::string action)
{
    // The action goes out as the same event that the keys send, so anything beyond these three
    // would set off other keys' actions.
    if (action != "mute" && action != "deafen" && action != "leave")
        return rejected(400);
    core.emit(events::keybind, action);
    return {};
}

std::pair<OverlaySettings, std::optional<VoiceShown>> overlay_voice_state(Core& core)
{
    return {core.overlay->settings.copy(), core.overlay->card.voice()};
}

}

// The panel and the card are built from `settings`, which therefore has to stay declared before
// them.
Overlay::Overlay(Core& core)
    : settings(stored_settings(*core.store)), panel(core, settings), card(core, settings), core_(core)
{
    core.calls->keys.overlay_key_pressed.listen([this] { panel.toggle(); });
    core.library->games_seen.listen([this](const std::vector<ProcessId>& games) { card.set_games(games); });
    core.windows->happened.listen([this](const WindowEvent& event) {
        // Covers a page that went away without saying that its voice had ended.
        if (event.kind == WindowEvent::Kind::Destroyed)
            card.set_voice(event.label, std::nullopt);
        // A call or a person's page that was opened from the panel would lie under it.
        if (event.kind == WindowEvent::Kind::Focused && event.label != PanelWindow::label)
            panel.make_way();
    });
    // Its page holds the account's conversations.
    core.signed_out.listen([this] { panel.destroy(); });
    core.ending.listen([this] { front_watch_ = {}; });
}

void Overlay::begin()
{
    // Shared with `change`, so no other settings can be applied between the copy and its use.
    std::scoped_lock lock(changing_);
    apply(settings.copy());
    front_watch_ = core_.system.desktop->watch_front([this] {
        panel.follow_front();
        card.refresh();
    });
}

OverlayView Overlay::view() const
{
    // The error is asked for each time and not stored, as it depends on what other programs hold
    // at the moment.
    return {settings.copy(), core_.calls->keys.overlay_key_error()};
}

Result<OverlayView> Overlay::change(const std::function<void(OverlaySettings&)>& edit)
{
    std::scoped_lock lock(changing_);
    // `edit` works on a copy and with `changing_` locked, so it must not call `change` itself.
    auto now = settings.copy();
    edit(now);
    now = normalized(std::move(now));
    settings.set(now);
    apply(now);
    // Comes last, so that a failing store holds up neither the new settings nor their effect.
    TRY(core_.store->keep(stored_as, now));
    return view();
}

void Overlay::apply(const OverlaySettings& now)
{
    // Both switches have to be on. Otherwise the key is given up and the panel destroyed, not
    // merely hidden.
    bool has_panel = now.enabled && now.panel;
    core_.calls->keys.set_overlay_key(has_panel ? now.panelKey : "");
    if (!has_panel)
        panel.destroy();
    // Without a chosen place the toasts get none either, which undoes an earlier one.
    core_.toasts->placement.set(now.notesAt.transform([](ScreenPlace at) { return Point{at[0], at[1]}; }));
    if (auto window = core_.shell.find(VoiceCard::label))
        window->emit(events::overlay_settings, now);
    // Comes after the settings were set, as they may decide whether and where the card stands.
    card.refresh();
}

void make_overlay(Core& core)
{
    core.overlay = std::make_shared<Overlay>(core);
}

void begin_overlay(Core& core)
{
    core.overlay->begin();
}

void add_overlay_commands(Commands& commands)
{
    commands.add("overlay_settings", overlay_settings);
    commands.add("overlay_settings_set", overlay_settings_set);
    commands.add("overlay_layout", overlay_layout);
    commands.add("overlay_panel", overlay_panel);
    commands.add("overlay_close", overlay_close);
    commands.add("overlay_voice", overlay_voice);
    commands.add("overlay_voice_do", overlay_voice_do);
    commands.add("overlay_voice_state", overlay_voice_state);
}

}
