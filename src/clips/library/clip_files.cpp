/*
 * Tells from a path or name alone, without touching the disk, which id a clip goes by, what type
 * it has and which game it shows. One table of extensions decides every type: the image, video and
 * playable checks all ask the same lookup, so a new row changes their answers too. Game names come
 * from a folder's name or from what a file's name has before its date.
 */
#include "clips/library/clip_files.h"

#include <algorithm>

#include "base/digest.h"
#include "base/text.h"

namespace pexlo {

namespace {

struct Format {
    std::string_view extension, type;
};
constexpr Format formats[] = {{"mp4", "video/mp4"},       {"png", "image/png"},       {"jpg", "image/jpeg"},
                              {"jpeg", "image/jpeg"},     {"webp", "image/webp"},     {"gif", "image/gif"},
                              {"bmp", "image/bmp"},       {"m4v", "video/mp4"},       {"webm", "video/webm"},
                              {"mov", "video/quicktime"}, {"mkv", "video/x-matroska"}};

// Looked up with a lower-cased name, so an entry with a capital would never match.
constexpr std::string_view general_folders[] = {"clips",      "videos",      "manual",
                                                "desktop",    "captures",    "pictures",
                                                "highlights", "screenshots", "instant replay"};

}

// Eight bytes of the digest give the 16 digits that is_clip_id asks for. Another spelling of the
// same path gives another id.
std::string clip_id(std::string_view path)
{
    return hex_lower(std::string_view(sha256(path)).substr(0, 8));
}

bool is_clip_id(std::string_view text)
{
    return text.size() == 16 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

std::string_view clip_content_type(std::string_view name)
{
    // A dot in front starts a name, not an extension: ".mp4" gets the general type and so is not
    // listed as a video.
    if (auto dot = name.rfind('.'); dot != name.npos && dot != 0)
        for (const auto& format : formats)
            if (equal_ignoring_ascii_case(name.substr(dot + 1), format.extension))
                return format.type;
    return "application/octet-stream";
}

bool is_image_file(std::string_view name)
{
    return clip_content_type(name).starts_with("image/");
}

bool is_video_file(std::string_view name)
{
    return clip_content_type(name).starts_with("video/");
}

bool page_can_show(std::string_view name)
{
    return clip_content_type(name) != "video/x-matroska";
}

std::string game_from_folder_name(std::string_view name)
{
    auto text = utf8_lossy(name);
    return std::ranges::find(general_folders, to_lower(text)) == std::end(general_folders) ? text : "";
}

std::string game_from_capture_name(std::string_view name)
{
    auto stem = utf8_lossy(name.substr(0, name.rfind('.')));
    // The first word that looks like a date ends the game's name. In "Drumlin 2 1_15_2024" the "2"
    // has too few digits and stays in the name, while "1_15_2024" has seven. A name that begins
    // with its date gives nothing.
    for (auto word : split(stem, ' '))
        if (word.find_first_not_of("0123456789-./_") == word.npos &&
            std::ranges::count_if(word, is_ascii_alphanumeric) >= 6)
            return std::string(trim({stem.data(), word.data()}));
    return "";
}

}
