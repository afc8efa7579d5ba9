#pragma once

#include <optional>
#include <string>

#include "platform/pc_path.h"

namespace pexlo {

struct Icon {
    std::string png;
};

// What a Windows program says of itself in its resources.
class ProgramFile {
public:
    virtual ~ProgramFile() = default;
    virtual std::optional<std::string> product_name(std::string_view program) = 0;
    virtual std::optional<Icon> icon(std::string_view program, int size) = 0;
    virtual bool wants_administrator(std::string_view program) = 0;
};

}
