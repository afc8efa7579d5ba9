/*
 * Holds the data of a setup run: what it starts from, the options chosen for it, and the progress
 * that it reports through an event.
 */
#pragma once

#include "base/event.h"

namespace pexlo {

struct SetupOptions {
    std::optional<std::string> dir; // none: the default folder
    bool desktopShortcut = false, startWithWindows = false;
    RECORD_CITED(SetupOptions, "Options", dir, desktopShortcut, startWithWindows)
};

struct SetupInfo {
    std::string mode; // "install", "update" or "uninstall"
    std::string version, defaultDir;
    std::optional<std::string> existingDir;
    double sizeMb = 0;
    bool quiet = false, relaunch = false;
    RECORD(SetupInfo, mode, version, defaultDir, existingDir, sizeMb, quiet, relaunch)
};

struct SetupProgress {
    std::uint8_t percent = 0;
    std::string text;
    RECORD(SetupProgress, percent, text)
};

namespace events {
// Each event carries the percentage and its text together, so a listener needs no earlier event to
// show the current step.
inline constexpr Event<SetupProgress> setup_progress{"setup:progress"};
}

}
