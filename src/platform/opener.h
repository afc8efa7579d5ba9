#pragma once

#include <string_view>

#include "base/files.h"

namespace pexlo {

// Hands things to whatever program the user has for them.
class Opener {
public:
    virtual ~Opener() = default;
    virtual Result<> open_address(std::string_view url) = 0; // with a scheme: "https://…", "steam://…"
    virtual Result<> open_folder(const Path& folder) = 0;
    virtual Result<> show_in_folder(const Path& file) = 0; // its folder, with the file selected
    virtual Result<> open_file(const Path& file) = 0;
    // Fails with the system's reason as a word.
    virtual Result<> move_to_trash(const Path& file) = 0;
};

}
