#include "base/argument.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

std::optional<std::string> uuid_bytes(std::string_view text)
{
    if (!is_uuid_text(text))
        return std::nullopt;
    std::string digits(text);
    std::erase(digits, '-');
    return hex_decode(digits);
}

bool is_uuid_text(std::string_view text)
{
    if (text.size() != 36)
        return false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        bool dash = i == 8 || i == 13 || i == 18 || i == 23;
        char c = text[i];
        bool digit = (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
        if (dash ? c != '-' : !digit)
            return false;
    }
    return true;
}

bool is_reference_text(std::string_view text)
{
    return !text.empty() && text.size() <= 64 &&
           std::ranges::all_of(text, [](char c) { return is_ascii_alphanumeric(c) || c == '-' || c == '_'; });
}

bool is_file_id(std::string_view text)
{
    return text.size() == 36 && text.find_first_not_of("0123456789abcdefABCDEF-") == text.npos;
}

Result<> validate_username(std::string_view text)
{
    bool right = text.size() >= 3 && text.size() <= 24 && std::ranges::all_of(text, [](char c) {
                     return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
                 });
    if (!right)
        return rejected(400);
    return {};
}

Result<> check_arg_length(std::string_view text, std::size_t most)
{
    if (text.empty() || text.size() > most)
        return rejected(400);
    return {};
}

}
