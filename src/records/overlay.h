#pragma once

#include "base/record.h"

namespace pexlo {

struct VoiceBinding {
    std::string action, key;
    RECORD_CITED(VoiceBinding, "Binding", action, key)
};

struct OverlaySettings {
    bool enabled = false, voice = false;
    std::string side, place, size;
    bool names = false, onlySpeaking = false;
    std::uint32_t opacity = 0;
    bool panel = false;
    std::string panelKey;
    std::optional<std::array<double, 2>> voiceAt, notesAt;
    RECORD(OverlaySettings, DEFAULTED(enabled), DEFAULTED(voice), DEFAULTED(side), DEFAULTED(place),
           DEFAULTED(size), DEFAULTED(names), DEFAULTED(onlySpeaking), DEFAULTED(opacity), DEFAULTED(panel),
           DEFAULTED(panelKey), DEFAULTED(voiceAt), DEFAULTED(notesAt))
};

struct OverlayView {
    OverlaySettings settings;
    std::optional<std::string> keyError;
    RECORD(OverlayView, settings, keyError)
};

struct VoicePerson {
    std::string username, name;
    std::optional<std::string> avatarUrl;
    bool speaking = false, muted = false, deafened = false, me = false;
    RECORD(VoicePerson, username, name, avatarUrl, speaking, muted, deafened, me)
};

struct VoiceShown {
    std::string title;
    std::vector<VoicePerson> people;
    RECORD(VoiceShown, title, people)
};

struct OverlayPanel {
    std::optional<NowPlaying> playing;
    std::int64_t minutes = 0;
    bool screenTaken = false;
    std::string key;
    std::optional<VoiceShown> voice;
    OverlaySettings settings;
    bool noteLeft = false;
    RECORD(OverlayPanel, playing, minutes, screenTaken, key, voice, settings, noteLeft)
};
}
