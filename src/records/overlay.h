// What lies over a running game: the people in the call, and a panel.
#pragma once

#include "base/event.h"
#include "records/app.h"

namespace pexlo {

using ScreenPlace = std::array<double, 2>; // x and y, as fractions of the screen

struct OverlaySettings {
    bool enabled = false, voice = true;
    std::string side = "left";   // or "right"
    std::string place = "top";   // "middle", "bottom"
    std::string size = "normal"; // "small", "large"
    bool names = true, onlySpeaking = false;
    std::uint32_t opacity = 90; // percent
    bool panel = true;
    std::string panelKey = "Alt+M";
    std::optional<ScreenPlace> voiceAt, notesAt; // where the user dragged them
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

// A key for "mute", "deafen", "share", "camera", "leave", "overlay" or "ptt".
struct KeyBinding {
    std::string action, key;
    RECORD_CITED(KeyBinding, "Binding", action, key)
};

struct BoundKey {
    std::string action, key;
    std::optional<std::string> error; // why the key could not be taken
    RECORD(BoundKey, action, key, error)
};

namespace events {
inline constexpr Event<> overlay_open{"overlay:open"};
inline constexpr Event<OverlaySettings> overlay_settings{"overlay:settings"};
inline constexpr Event<std::optional<VoiceShown>> overlay_voice{"overlay:voice"};
inline constexpr Event<std::string> keybind{"keybind"};
}

}
