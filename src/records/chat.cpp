/*
 * Cuts a link preview's texts to size and turns what is blank or malformed into none.
 */
#include "records/chat.h"

#include "base/text.h"

namespace pexlo {

namespace {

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
    // Must be 16 hexadecimal digits; a colour must be "#" and six of them, so "#fff" is dropped.
    if (image && !(image->size() == 16 && hex_decode(*image)))
        image.reset();
    if (color && !(color->size() == 7 && color->front() == '#' && hex_decode(color->substr(1))))
        color.reset();
}

}
