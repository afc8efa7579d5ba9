// What the desktop's menu says of programs.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "base/files.h"
#include "platform/processes.h"

namespace pexlo {

class Menu {
public:
    Processes::Offered offered(const Path& program);

private:
    struct Programs {
        void add(const Path& command);
        bool include(const Path& program) const;

        std::set<Path> files;
        std::set<std::pair<Path, Path>> commands; // that turn into a program elsewhere below a folder
        std::vector<std::pair<Path, std::string>> scripts; // with their folders, where they do
    };
    void read();

    Programs emulators_, openers_;
    std::vector<std::filesystem::file_time_type> changes_;
};

}
