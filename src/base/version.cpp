/*
 * Reads a version by splitting it at the dots and requiring exactly three numbers.
 */
#include "base/version.h"

#include <charconv>

#include "base/text.h"

namespace pexlo {

std::optional<Version> parse_version(std::string_view text)
{
    Version version;
    auto parts = split(text, '.');
    if (parts.size() != version.size())
        return std::nullopt;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const char* end = parts[i].data() + parts[i].size();
        auto [stopped, failure] = std::from_chars(parts[i].data(), end, version[i]);
        // Empty parts, signs and numbers beyond 64 bits fail; comparing with the end refuses "2a".
        if (failure != std::errc() || stopped != end)
            return std::nullopt;
    }
    return version;
}

}
