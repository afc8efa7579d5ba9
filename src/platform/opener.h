#pragma once

#include <string_view>

#include "base/result.h"
#include "platform/pc_path.h"

namespace pexlo {

// Hands things to whatever program the user has for them.
class Opener {
public:
    virtual ~Opener() = default;
    virtual Result<> open_address(std::string_view url) = 0;
    virtual Result<> open_folder(std::string_view path) = 0;
    virtual Result<> show_in_folder(std::string_view path) = 0;
};

}
