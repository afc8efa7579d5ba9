// The one file is the program, its installer and its uninstaller: the command line and its place say which.
#pragma once

#include <string>
#include <vector>

#include "base/files.h"

namespace pexlo {

struct LaunchMode {
    enum class Kind { Normal, Setup, Uninstall, UninstallRun };
    Kind kind = Kind::Normal;
    bool quiet = false;
    bool update = false, restart = false; // of Setup
    std::vector<std::string> arguments;   // of Setup: for the program that it starts
    Path folder;                          // of UninstallRun

    bool operator==(const LaunchMode&) const = default;
};

// `arguments` begin with the program's own path.
LaunchMode parse_launch_mode(const std::vector<std::string>& arguments, bool installed);

}
