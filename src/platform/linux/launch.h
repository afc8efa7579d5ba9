// Starting a program that goes on when Pexlo ends.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace pexlo {

// These name the program, and the session in which it began, to all that comes of it.
inline constexpr std::string_view started_variable = "PEXLO_STARTED", session_variable = "PEXLO_SESSION";
inline constexpr std::size_t session_digits = 10; // with zeros before it

// A Windows program runs under Wine, in the PC's own prefix where `pc` is one.
Result<> launch(const Path& program, const std::vector<std::string>& arguments, const Path& folder,
                const Path& pc);

}
