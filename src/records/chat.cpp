#include "records/chat.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

namespace {

bool are_hex_digits(std::string_view text)
{
    return std::ranges::all_of(text, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
    });
}

void shorten(std::optional<std::string>& text, std::size_t characters)
{
    if (!text)
        return;
    text->resize(first_chars(*text, characters).size());
    if (trim(*text).empty())
        text.reset();
}

}

void LinkPreview::tidy()
{
    url.resize(first_chars(url, 2000).size());
    shorten(siteName, 60);
    shorten(title, 200);
    shorten(description, 300);
    if (image && !(image->size() == 16 && are_hex_digits(*image)))
        image.reset();
    if (color &&
        !(color->size() == 7 && color->front() == '#' && are_hex_digits(std::string_view(*color).substr(1))))
        color.reset();
}

}
