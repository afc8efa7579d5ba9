// Two windows of Pexlo's own above the game, into which nothing is put: a card that shows who is talking, and
// a panel with friends, chats and voice that a key opens.
#pragma once

#include <mutex>

#include "core/commands.h"
#include "overlay/panel_window.h"
#include "overlay/voice_card.h"
#include "platform/hold.h"

namespace pexlo {

class Overlay {
public:
    explicit Overlay(Core& core);
    void begin();

    OverlayView view() const;
    // They hold for this run also when they could not be stored, which is the failure.
    Result<OverlayView> change(const std::function<void(OverlaySettings&)>& edit);

    Guarded<OverlaySettings> settings; // changed through `change` only
    PanelWindow panel;
    VoiceCard card;

private:
    void apply(const OverlaySettings& now);

    Core& core_;
    std::mutex changing_; // one change after the other
    Hold front_watch_;
};

void make_overlay(Core& core);
void begin_overlay(Core& core);
void add_overlay_commands(Commands& commands);

}
