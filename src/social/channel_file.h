#pragma once

#include "api/client.h"

namespace pexlo {

// Files are held whole: 100 MB and a little.
inline constexpr std::size_t largest_file_download = 100 * 1024 * 1024 + 1024;

// A channel's file as the service holds it, or a part of it.
struct ChannelFile {
    int status = 200; // 200 to 299, or 416: the range lies outside the file
    std::string content_type;
    std::optional<std::string> content_range;
    std::string bytes;
};

// `range` as in "bytes=0-1023".
Result<ChannelFile> fetch_channel_file(ApiClient& api, std::string_view id, std::optional<std::string> range,
                                       Unauthorized unauthorized);

}
