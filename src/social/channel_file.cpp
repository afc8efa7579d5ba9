/*
 * Fetches a channel's file, or a range of it, with one request and hands on the status, the two
 * headers and the bytes, while a broken connection is reported as being offline.
 */
#include "social/channel_file.h"

#include "api/interruption.h"
#include "base/text.h"

namespace pexlo {

Result<ChannelFile> fetch_channel_file(ApiClient& api, std::string_view id, std::optional<std::string> range,
                                       Unauthorized unauthorized)
{
    constexpr int outside_file = 416;
    Request request{.unauthorized = unauthorized,
                    .path = "/app/community/files/" + url_encode(id),
                    .time_out = Seconds(180),
                    .most_bytes = largest_file_download,
                    .also_accepted = outside_file};
    if (range)
        request.headers.emplace_back("Range", *std::move(range));
    auto answer = api.ask(std::move(request));
    if (!answer)
        return is_interruption(answer.error()) ? offline() : std::unexpected(answer.error());
    // What comes with a 416 is the service's explanation and no part of the file, so it is
    // dropped.
    return ChannelFile{.status = answer->status,
                       .content_type = answer->header("Content-Type").value_or(""),
                       .content_range = answer->header("Content-Range"),
                       .bytes = answer->status == outside_file ? "" : std::move(answer->body)};
}

}
