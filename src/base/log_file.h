#pragma once

#include <cstdint>
#include <string_view>

#include "base/files.h"

namespace pexlo {

// Adds the time and a text to a file that begins anew once it is larger than `largest`. Control characters
// become spaces: what came from elsewhere cannot forge a line. A failure costs the line.
void append_log_line(const Path& path, std::uintmax_t largest, std::int64_t unix_seconds,
                     std::string_view text);

}
