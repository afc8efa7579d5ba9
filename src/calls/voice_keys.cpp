/*
 * Binds the keys that the person chose to voice actions and reports presses, as an event to pages
 * or, for the overlay, as a signal. Each change goes through apply, which drops all holds and
 * takes them anew in the order of the action table. The public methods that change something lock
 * applying_ first; apply relies on that and does not lock.
 */
#include "calls/voice_keys.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "platform/global_keys.h"
#include "shell/shell.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr auto stored_as = "keybinds";

struct Action {
    std::string_view name, label;
};

// Of two that want the same key, the earlier one gets it.
constexpr Action actions[] = {
    {"mute", "Mute or unmute"},
    {"deafen", "Deafen or undeafen"},
    {"share", "Share a screen or stop sharing"},
    {"camera", "Camera on or off"},
    {"leave", "Leave the voice channel"},
    {"overlay", "Open the overlay"},
    {"ptt", "Push-to-talk"},
};

// The result points into the bindings and lasts only as long as they do. An action without a
// binding gives an empty key.
std::string_view key_for(const std::vector<KeyBinding>& bindings, std::string_view action)
{
    auto found = std::ranges::find(bindings, action, &KeyBinding::action);
    return found == bindings.end() ? std::string_view() : found->key;
}

}

std::vector<BoundKey> VoiceKeys::set(std::vector<KeyBinding> bindings, bool resting)
{
    std::scoped_lock lock(applying_);
    // Compared as JSON, so that setting the same bindings again writes nothing to the store.
    if (to_json(bindings) != to_json(bindings_))
        (void)core_.store->keep(stored_as, bindings);
    bindings_ = std::move(bindings);
    // A rest that is already on is kept, and after let_go none is begun.
    if (resting && !rest_ && !ended_)
        rest_ = core_.system.keys->rest();
    auto rows = apply();
    // Only now, with the old holds replaced, may keys work again; ended earlier, the rest would
    // let the old ones fire in between.
    if (!resting)
        rest_.reset();
    return rows;
}

void VoiceKeys::end_rest()
{
    std::scoped_lock lock(applying_);
    rest_.reset();
}

void VoiceKeys::restore()
{
    std::scoped_lock lock(applying_);
    // Bindings that a page has already set are newer than the stored ones and are not overwritten.
    if (bindings_.empty())
        bindings_ = core_.store->record<std::vector<KeyBinding>>(stored_as);
    apply();
}

void VoiceKeys::let_go()
{
    std::scoped_lock lock(applying_);
    // From here on apply returns no rows and takes no keys, so a late call of set or
    // set_overlay_key cannot bring them back.
    ended_ = true;
    holds_.clear();
    rest_.reset();
}

void VoiceKeys::set_overlay_key(std::string key)
{
    std::scoped_lock lock(applying_);
    // The exchange stores the new key and gives back the old one; if they are equal, the holds
    // stay untouched.
    if (std::exchange(overlay_key_, key) != key)
        apply();
}

std::vector<BoundKey> VoiceKeys::apply()
{
    if (ended_)
        return {};
    holds_.clear(); // a push-to-talk key that is held ends here, before the new one can begin
    std::map<KeyCombo, std::string_view> labels;

    auto bind = [&](const Action& action, std::string& key) -> Result<Hold> {
        // Push-to-talk takes nothing from the game, so any key will do.
        bool is_held = action.name == "ptt";
        auto combo = TRY(parse_key_combo(key, is_held ? Modifiers::Optional : Modifiers::Required));
        // Writes the uniform spelling back into the row. A key that cannot be parsed has left the
        // function above and keeps the text as it was typed.
        key = combo_text(combo);
        // The key counts as used even if taking it fails below, so a later action with the same
        // key gets this message.
        if (auto [earlier, is_free] = labels.emplace(combo, action.label); !is_free)
            return said(fmt::format("That key already does \"{}\".", earlier->second));
        if (is_held)
            return core_.system.keys->watch(combo, [this](bool held) { tell(held ? "ptt:down" : "ptt:up"); });
        return core_.system.keys->take(combo, [this, name = action.name] { tell(name); });
    };

    std::vector<BoundKey> rows;
    for (const auto& action : actions) {
        bool is_overlay = action.name == "overlay";
        auto key = trim(is_overlay ? std::string_view(overlay_key_) : key_for(bindings_, action.name));
        auto& row = rows.emplace_back(std::string(action.name), std::string(key));
        // An empty key gives an empty Hold, which is no error: the row then has neither key nor
        // reason.
        if (auto hold = key.empty() ? Hold() : bind(action, row.key))
            holds_.push_back(*std::move(hold));
        else
            row.error = hold.error().message();
        // Set on each pass, so an earlier error goes away once the key can be had.
        if (is_overlay)
            overlay_key_error_.set(row.error);
    }
    return rows;
}

void VoiceKeys::tell(std::string_view action)
{
    if (action == "overlay")
        return overlay_key_pressed.emit();
    // A change of the keys tells on the window thread, where an event overtakes those of the keys' own
    // thread: push-to-talk would begin after its end, and stay on.
    core_.shell.post([this, action = std::string(action)] { core_.emit(events::keybind, action); });
}

}
