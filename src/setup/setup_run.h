// The program as its own installer or uninstaller: one window, and none of the features.
#pragma once

#include "core/commands.h"
#include "setup/launch_mode.h"

namespace pexlo {

struct SetupState {
    LaunchMode mode;
    std::string icon_png;
    Guarded<std::optional<Path>> installed; // the program, once it is in its place
    std::atomic<bool> working = false;
};

// The state comes first so that it goes last, when the running commands have ended.
class SetupRun : public SetupState, public Core {
public:
    SetupRun(Shell& shell, Platform system, std::string version, LaunchMode mode, std::string icon_png);

    Result<> open_window();
};

// Only for a dispatch whose core is a SetupRun.
void add_setup_commands(Commands& commands);

}
