// Who is talking, at the edge of the game in front. It never takes the keyboard, and clicks pass through it.
#pragma once

#include "core/core.h"
#include "platform/processes.h"
#include "records/overlay.h"
#include "shell/shell.h"

namespace pexlo {

class VoiceCard {
public:
    static constexpr std::string_view label = "overlay-voice";

    VoiceCard(Core& core, const Guarded<OverlaySettings>& settings) : core_(core), settings_(settings) {}

    // `owner` is the window that carries the voice: only it can take away what it has set.
    void set_voice(const std::string& owner, std::optional<VoiceShown> voice);
    std::optional<VoiceShown> voice() const { return told_.copy().voice; }
    void set_games(const std::vector<ProcessId>& games);

    void refresh(); // returns at once: the window thread does it

private:
    struct Told {
        std::string owner;
        std::optional<VoiceShown> voice;
    };

    void place_window();

    Core& core_;
    const Guarded<OverlaySettings>& settings_;
    Guarded<Told> told_;
    Guarded<std::vector<ProcessId>> games_;
    std::optional<Rect> shown_at_; // of the window thread alone
};

Rect voice_card_place(const OverlaySettings& settings, std::size_t people, Rect monitor);

}
