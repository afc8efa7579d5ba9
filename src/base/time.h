// Times between the program, its files and the service: unix seconds and UTC texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pexlo {

// "2026-12-26T09:00:00Z"; empty for a time outside the calendar (years -262144 to 262143).
std::string unix_to_rfc3339_utc(std::int64_t seconds);

// The instant of a date and time with an offset; fractions are dropped.
std::optional<std::int64_t> parse_rfc3339_secs(std::string_view text);

std::int64_t now_unix_secs();

}
