// Starting a program that goes on when Pexlo ends.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace pexlo {

// Names the program to all that comes of it.
inline constexpr std::string_view started_variable = "PEXLO_STARTED";

// A Windows program runs under Wine, in the PC's own prefix where `pc` is one.
Result<> launch(const Path& program, const std::vector<std::string>& arguments, const Path& folder,
                const Path& pc);

}
