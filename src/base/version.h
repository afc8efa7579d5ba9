// Versions of the program and its add-ons: three numbers, compared number by number.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace pexlo {

using Version = std::array<std::uint64_t, 3>;

// "0.36.2"; none for any other form.
std::optional<Version> parse_version(std::string_view text);

}
