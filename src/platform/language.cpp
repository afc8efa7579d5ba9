#include "platform/language.h"

#include <cstdlib>
#include <string_view>

#include <fmt/format.h>

namespace pexlo {

namespace {

constexpr auto letters = "abcdefghijklmnopqrstuvwxyz";

// What pages call "de_DE.UTF-8" or "sr_RS@latin": "de-DE", "sr-Latn-RS". They refuse to write dates for a
// wrong name, so there is none for "C" and its like.
std::string language_tag(std::string_view locale)
{
    auto language = locale.substr(0, locale.find_first_not_of(letters));
    auto country = locale.substr(language.size(), locale.find_first_of(".@") - language.size());
    bool is_named = (language.size() == 2 || language.size() == 3) && country.size() == 3 &&
                    country.front() == '_' &&
                    country.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ", 1) == country.npos;
    if (!is_named)
        return "";
    auto script = locale.ends_with("@latin") ? "-Latn" : locale.ends_with("@cyrillic") ? "-Cyrl" : "";
    return fmt::format("{}{}-{}", language, script, country.substr(1));
}

}

std::string desktop_language()
{
    for (auto name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
        if (auto value = std::getenv(name); value && *value) {
            std::string locale = value;
            return locale.substr(0, locale.find_first_not_of(letters));
        }
    return "";
}

std::string desktop_dates()
{
    for (auto name : {"LC_ALL", "LC_TIME", "LANG"})
        if (auto value = std::getenv(name); value && *value)
            return language_tag(value);
    return "";
}

}
