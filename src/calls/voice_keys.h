// The keys for voice, which work inside a game too. Pages hear of them by the event "keybind".
#pragma once

#include <mutex>

#include "core/core.h"
#include "platform/hold.h"
#include "records/overlay.h"

namespace pexlo {

class VoiceKeys {
public:
    explicit VoiceKeys(Core& core) : core_(core) {}

    // One row for each action, with the reason where its key cannot be had. They are kept for the next start.
    // While the page asks the person for a key, all that Pexlo holds rest: the pressed one may be among them.
    std::vector<BoundKey> set(std::vector<KeyBinding> bindings, bool resting = false);
    // A page that is gone cannot tell that it no longer asks.
    void end_rest();
    // Started in the background, the program has no page that would send them.
    void restore();
    void let_go(); // for good

    // The overlay's key belongs to the overlay's settings; empty for none.
    void set_overlay_key(std::string key);
    std::optional<std::string> overlay_key_error() const { return overlay_key_error_.copy(); }
    Signal<> overlay_key_pressed;

private:
    std::vector<BoundKey> apply();
    void tell(std::string_view action);

    Core& core_;
    Guarded<std::optional<std::string>> overlay_key_error_;

    std::mutex applying_; // one change after the other; guards all below
    std::vector<KeyBinding> bindings_;
    std::string overlay_key_;
    std::vector<Hold> holds_;
    std::optional<Hold> rest_;
    bool ended_ = false;
};

}
