// What a clip's path and name tell about it.
#pragma once

#include <string>
#include <string_view>

namespace pexlo {

// 16 lower-case hexadecimal digits. The page knows clips by these, and never by their paths.
std::string clip_id(std::string_view path);
bool is_clip_id(std::string_view text);

// By the extension, in any letter case.
bool is_image_file(std::string_view name);
bool is_video_file(std::string_view name);
bool page_can_show(std::string_view name);
std::string_view clip_content_type(std::string_view name);

// Empty for a name that says nothing about a game: "Screenshots".
std::string game_from_folder_name(std::string_view name);
// "Drumlin 1_15_2024 8_30_45 PM.mp4": what stands before the date.
std::string game_from_capture_name(std::string_view name);

}
