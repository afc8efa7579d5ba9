#include "files/pictures.h"

#include "base/text.h"
#include "files/picked_files.h"
#include "pixels/pixels.h"
#include "platform/dialogs.h"

namespace pexlo {

namespace {

Result<Picture> read_picture(const Path& path, const PictureLimit& limit)
{
    std::error_code error;
    auto size = std::filesystem::file_size(path, error);
    if (error)
        return rejected(404);
    if (size == 0 || size > limit.bytes)
        return said(limit.sentence);
    auto bytes = read_file(path, limit.bytes);
    if (!bytes)
        return said("That file could not be read.");
    auto type = sniff_image_mime(*bytes);
    if (!type)
        return said("Use a JPG, PNG, GIF or WebP picture.");
    return Picture{*std::move(bytes), *type};
}

}

std::optional<std::string_view> sniff_image_mime(std::string_view bytes)
{
    if (bytes.starts_with("\x89PNG\r\n\x1a\n"))
        return "image/png";
    if (bytes.starts_with("\xff\xd8\xff"))
        return "image/jpeg";
    if (bytes.starts_with("GIF8"))
        return "image/gif";
    if (bytes.size() > 12 && bytes.starts_with("RIFF") && bytes.substr(8).starts_with("WEBP"))
        return "image/webp";
    return std::nullopt;
}

std::optional<std::string_view> sniff_video_mime(std::string_view bytes)
{
    if (bytes.size() >= 12 && bytes.substr(4).starts_with("ftyp"))
        return bytes.substr(8).starts_with("qt") ? "video/quicktime" : "video/mp4";
    if (bytes.starts_with("\x1a\x45\xdf\xa3"))
        return "video/webm";
    return std::nullopt;
}

std::string pasted_image_name(std::string_view bytes)
{
    auto type = sniff_image_mime(bytes).value_or("image/png");
    return "pasted-image." + std::string(type == "image/jpeg" ? "jpg" : type.substr(type.find('/') + 1));
}

Result<std::optional<PickedImage>> pick_picture(Core& core, const PictureLimit& limit)
{
    static const std::vector<FileKind> pictures = {{"Pictures", {"png", "jpg", "jpeg", "gif", "webp"}}};
    auto chosen = core.system.dialogs->pick_files("Choose a picture", pictures, false);
    if (chosen.empty())
        return std::nullopt;
    auto picture = TRY(read_picture(chosen.front(), limit));
    auto picked = core.picked_files->add({chosen.front()});
    if (picked.empty()) // It went away meanwhile.
        return word("failed");
    return PickedImage{picked.front().token, picked.front().name, to_data_url(picture.type, picture.bytes)};
}

Result<Picture> read_picked_picture(Core& core, std::string_view token, const PictureLimit& limit)
{
    auto path = core.picked_files->path(token);
    if (!path)
        return rejected(404);
    return read_picture(*path, limit);
}

}
