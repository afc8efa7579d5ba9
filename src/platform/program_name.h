#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace pexlo {

// The names stand without ".exe", as Linux calls its programs.
inline bool is_one_of(std::string_view program, std::span<const std::string_view> names)
{
    if (program.ends_with(".exe"))
        program.remove_suffix(4);
    return std::ranges::find(names, program) != names.end();
}

}
