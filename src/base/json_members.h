// Members of a free value that came from elsewhere, and may be anything.
#pragma once

#include <optional>

#include "base/json.h"

namespace pexlo {

// Null where there is none, also in what is no object.
inline const json& member(const json& value, std::string_view key)
{
    static const json nothing;
    auto found = value.find(key);
    return found == value.end() ? nothing : *found;
}

inline std::optional<std::string> text_member(const json& value, std::string_view key)
{
    const auto& found = member(value, key);
    return found.is_string() ? std::optional(found.get<std::string>()) : std::nullopt;
}

}
