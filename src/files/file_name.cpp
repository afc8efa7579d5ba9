/*
 * Turns a title into a file name by making forbidden characters spaces, joining the words with
 * single spaces, cutting the result and taking dots and spaces off its front.
 */
#include "files/file_name.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

namespace {

bool is_forbidden(char32_t character)
{
    return character < 32 || (character >= 127 && character <= 159) ||
           std::u32string_view(U"<>:\"/\\|?*").contains(character);
}

}

std::string sanitize_file_name(std::string_view title)
{
    constexpr std::size_t longest = 60;
    auto text = utf8_lossy(title);
    std::string allowed, spaced;
    for (std::size_t position = 0; position < text.size();) {
        auto character = next_char(text, position);
        append_char(allowed, is_forbidden(character) ? U' ' : character);
    }
    for (auto word : words(allowed))
        spaced.append(word) += ' ';
    // Trimmed after the cut, which may fall behind a space: 59 letters and " b" give 59
    // characters. With only dots and spaces, find_first_not_of gives npos, and min makes that an
    // empty name.
    auto name = trim(first_chars(spaced, longest));
    // ".." would be the folder above, and with a dot first it is hidden.
    return std::string(name.substr(std::min(name.find_first_not_of(". "), name.size())));
}

}
