#include "platform/language.h"

#include <cstdlib>

namespace pexlo {

std::string desktop_language()
{
    for (auto name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
        if (auto value = std::getenv(name); value && *value) {
            std::string locale = value;
            return locale.substr(0, locale.find_first_not_of("abcdefghijklmnopqrstuvwxyz"));
        }
    return "";
}

}
