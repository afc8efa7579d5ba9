// The programs with which the desktop opens addresses, files and folders: browsers, editors, meetings; and
// terminals, in which anything may run.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "base/files.h"

namespace pexlo {

// As their entries in the menu tell. Games and emulators, which open files as well, are not among them.
class Openers {
public:
    bool include(const Path& program);

private:
    void read();

    std::set<std::string> commands_;
    std::set<Path> places_; // of programs, and the folders of scripts, which turn into another program there
    std::vector<std::filesystem::file_time_type> changes_;
};

}
