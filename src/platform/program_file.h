#pragma once

#include <optional>
#include <string>

#include "platform/pc_path.h"

namespace pexlo {

struct Icon {
    std::string png;
};

// What a program's file says of it.
class ProgramFile {
public:
    virtual ~ProgramFile() = default;
    virtual bool is_program(std::string_view path) = 0; // one that this system could start

    // From the resources of a Windows program.
    virtual std::optional<std::string> product_name(std::string_view program) = 0;
    virtual std::optional<Icon> icon(std::string_view program, int size) = 0; // at most so many pixels wide
    virtual bool wants_administrator(std::string_view program) = 0;
};

}
