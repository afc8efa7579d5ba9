// Pictures that others sent, and those that the person picks: a face, a server's icon. What they are is told
// by their first bytes, never by their names.
#pragma once

#include "core/core.h"
#include "records/chat.h"

namespace pexlo {

// "image/png", "image/jpeg", "image/gif" or "image/webp"; none for anything else.
std::optional<std::string_view> sniff_image_mime(std::string_view bytes);

// The same for a picture that a page may show, whoever sent it; none for one of more pixels than a PC can
// spare the memory for, however small its file is. A large file's first megabyte is enough.
std::optional<std::string_view> shown_image_mime(std::string_view bytes);

// "video/quicktime", "video/mp4" or "video/webm".
std::optional<std::string_view> sniff_video_mime(std::string_view bytes);
// The clipboard gives a picture no name.
std::string pasted_image_name(std::string_view bytes);

struct PictureLimit {
    std::size_t bytes;
    std::string_view sentence; // for the person who picked a larger one
};
inline constexpr PictureLimit small_picture = {2 * 1024 * 1024, "A server's picture can be up to 2 MB."};

struct Picture {
    std::string bytes;
    std::string_view type; // as above
};

// The system's dialog for one picture, beside the window thread; none when it was closed. A picture that will
// not do gets no token.
Result<std::optional<PickedImage>> pick_picture(Core& core, const PictureLimit& limit);
// Read anew from where it lies: it may have changed since it was picked.
Result<Picture> read_picked_picture(Core& core, std::string_view token, const PictureLimit& limit);

}
