// The panel covers the monitor of the window in front and has the keyboard while it is open.
#pragma once

#include "core/core.h"
#include "records/overlay.h"

namespace pexlo {

// All return at once: the work is done on the window thread, one thing after the other.
class PanelWindow {
public:
    static constexpr std::string_view label = "overlay";

    PanelWindow(Core& core, const Guarded<OverlaySettings>& settings) : core_(core), settings_(settings) {}

    void toggle();
    void close();        // the game gets the keyboard back
    void make_way();     // another window has the keyboard
    void follow_front(); // makes way for another program
    void destroy();

private:
    enum class Keyboard { GiveBack, Leave };

    void open();
    void hide(Keyboard keyboard);
    void destroy_when_unused();

    Core& core_;
    const Guarded<OverlaySettings>& settings_;

    // Of the window thread alone.
    std::optional<std::uint64_t> was_in_front_;
    std::shared_ptr<Bell> used_again_; // for whoever waits to destroy the hidden window
};

}
