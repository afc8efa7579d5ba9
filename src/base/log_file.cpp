/*
 * Appends one timed line to a file of limited size, opening it anew at each call and ignoring
 * errors.
 */
#include "base/log_file.h"

#include <fstream>

#include "base/text.h"
#include "base/time.h"

namespace pexlo {

void append_log_line(const Path& path, std::uintmax_t largest, std::int64_t unix_seconds,
                     std::string_view text)
{
    auto line = unix_to_rfc3339_utc(unix_seconds) + ' ';
    auto valid = utf8_lossy(text);
    for (std::size_t position = 0; position < valid.size();) {
        auto character = next_char(valid, position);
        append_char(line, character < 0x20 || (character >= 0x7f && character < 0xa0) ? U' ' : character);
    }
    std::error_code ignored;
    // Checked before writing, so the file may pass `largest` by one line; the next call then drops
    // it whole.
    if (auto size = std::filesystem::file_size(path, ignored); !ignored && size > largest)
        std::filesystem::remove(path, ignored);
    std::ofstream(path, std::ios::app) << line + '\n';
}

}
