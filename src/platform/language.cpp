#include "platform/language.h"

#include <cstdlib>

namespace pexlo {

namespace {

constexpr auto letters = "abcdefghijklmnopqrstuvwxyz";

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
    auto all = std::getenv("LC_ALL"), dates = std::getenv("LC_TIME");
    if ((all && *all) || !dates)
        return "";
    std::string locale = dates; // "de_DE.UTF-8"
    auto language = locale.substr(0, locale.find_first_not_of(letters)),
         country = locale.substr(language.size(), 3);
    bool is_named = language.size() >= 2 && country.size() == 3 && country.front() == '_' &&
                    country.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ", 1) == country.npos;
    return is_named ? language + "-" + country.substr(1) : "";
}

}
