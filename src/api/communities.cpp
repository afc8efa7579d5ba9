/*
 * Carries files, pictures and sealed channel keys of communities to and from the service, and
 * tells it when somebody leaves a voice call. Each function fills in a Request and leaves sending
 * and judging to the ApiClient; what differs is the time allowed, the size of the answer and
 * whether a refusal may end the session. Where the general errors say too little, the file
 * functions replace them.
 */
#include "api/communities.h"

#include "base/text.h"

namespace pexlo {

namespace {

struct ChannelKeys {
    std::vector<KeyEnvelope> envelopes;
    std::uint32_t epoch = 0;
    RECORD(ChannelKeys, envelopes, epoch)
};

}

Result<FileDownload> api_community_file_get(ApiClient& api, std::string_view id,
                                            std::optional<std::string> range, Unauthorized unauthorized)
{
    // 416 must pass as an answer, so that the caller gets its status and Content-Range; its body
    // is no part of the file and is dropped below.
    constexpr int outside_file = 416;
    Request request{.unauthorized = unauthorized,
                    .path = "/app/community/files/" + url_encode(id),
                    .time_out = Seconds(180),
                    .most_bytes = largest_file_download,
                    .also_accepted = outside_file};
    if (range)
        request.headers.emplace_back("Range", *std::move(range));
    auto answer = api.ask(std::move(request));
    if (!answer) // One that broke off is worth another try.
        return answer.error() == rejected(502).error() ? offline() : std::unexpected(answer.error());
    return FileDownload{answer->status, answer->header("Content-Type").value_or(""),
                        answer->header("Content-Range"),
                        answer->status == outside_file ? "" : std::move(answer->body)};
}

Result<ChatFile> api_community_file_upload(ApiClient& api, std::string name,
                                           std::optional<std::string> channel, std::string content)
{
    static constexpr int explained[] = {400, 409, 413, 429};
    Request request{.unauthorized = Unauthorized::SignsOut,
                    .method = "POST",
                    .path = "/app/community/files",
                    .query = {{"name", std::move(name)}},
                    .body = RequestBody::bytes(std::move(content)),
                    .time_out = Minutes(30),
                    .explained = explained};
    if (channel)
        request.query.emplace_back("channel", *std::move(channel));
    auto file = api.fetch<ChatFile>(std::move(request));
    // A 413 with a message has already become said(message) and passes through; this sentence is
    // for a bare rejected(413).
    if (!file && file.error() == rejected(413).error())
        return said("Exceeded limit: files can be up to 100 MB.");
    return file;
}

Result<> api_channel_keys_post(ApiClient& api, std::string_view channel, std::uint32_t epoch,
                               std::vector<KeyEnvelope> envelopes, Unauthorized unauthorized)
{
    return api.send({.unauthorized = unauthorized,
                     .method = "POST",
                     .path = "/app/community/channels/" + url_encode(channel) + "/keys",
                     .body = ChannelKeys{std::move(envelopes), epoch}});
}

// `server` and `kind` go into the path unencoded: the first was checked beforehand, and the second
// may bring its own "?name=…", which encoding would break. `query` must stay empty for that
// reason, as exchange() would add a second "?". With an empty `content_type` no such header is
// sent.
Result<std::string> api_community_server_image(ApiClient& api, std::string method, const std::string& server,
                                               const std::string& kind, std::string content_type,
                                               std::string picture)
{
    return TRY(api.ask({.unauthorized = Unauthorized::SignsOut,
                        .method = std::move(method),
                        .path = "/app/community/servers/" + server + "/" + kind,
                        .body = RequestBody::bytes(std::move(picture), std::move(content_type)),
                        .time_out = Seconds(120),
                        .explained = refusals}))
        .body;
}

// Gives up after 3 seconds, and a refused session gives rejected(403) without signing out.
Result<> api_voice_leave(ApiClient& api)
{
    return api.send({.unauthorized = Unauthorized::IsRejected,
                     .method = "POST",
                     .path = "/app/community/voice/leave",
                     .time_out = Seconds(3)});
}

}
