#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace pexlo {

struct FileKind {
    std::string name;                    // "Pictures"
    std::vector<std::string> extensions; // "png"
};

// The system's own dialogs. Each waits for the person: never call them on the window thread.
class Dialogs {
public:
    virtual ~Dialogs() = default;
    virtual std::vector<Path> pick_files(std::string_view title, const std::vector<FileKind>& kinds,
                                         bool several) = 0;
    virtual std::optional<Path> pick_folder(std::string_view title) = 0;
};

}
