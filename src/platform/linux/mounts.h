// Sandboxes show a program folders in other places than those where they lie: the one of Steam's Flatpak has
// a folder of its own as the home.
#pragma once

#include <string>

#include "platform/processes.h"

namespace pexlo {

// A path as the process names it, as it is called out here. Unchanged when it leads nowhere out here.
std::string path_out_here(ProcessId process, std::string path);

}
