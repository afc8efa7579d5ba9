// Files, keys, pictures and voice of communities.
#pragma once

#include "api/client.h"
#include "records/chat.h"

namespace pexlo {

struct FileDownload {
    int status = 200; // 200 to 299, or 416: the range lies outside the file
    std::string content_type;
    std::optional<std::string> content_range;
    std::string bytes;
};

// Files are held whole: 100 MB and a little.
inline constexpr std::size_t largest_file_download = 100 * 1024 * 1024 + 1024;

// `range` as in "bytes=0-1023".
Result<FileDownload> api_community_file_get(ApiClient& api, std::string_view id,
                                            std::optional<std::string> range, Unauthorized unauthorized);
Result<ChatFile> api_community_file_upload(ApiClient& api, std::string name,
                                           std::optional<std::string> channel, std::string content);

struct KeyEnvelope {
    std::string username;
    std::string wrapped; // the channel's key, sealed for this reader
    RECORD(KeyEnvelope, username, wrapped)
};

Result<> api_channel_keys_post(ApiClient& api, std::string_view channel, std::uint32_t epoch,
                               std::vector<KeyEnvelope> envelopes, Unauthorized unauthorized);

// `server` passed is_uuid_text; `kind` is "icon", "theme/image", "banner" or "emojis?name=…". Gives the
// answer as it came.
Result<std::string> api_community_server_image(ApiClient& api, std::string method, const std::string& server,
                                               const std::string& kind, std::string content_type,
                                               std::string picture);

Result<> api_voice_leave(ApiClient& api);

}
