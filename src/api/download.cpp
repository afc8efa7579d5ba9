/*
 * Fetches a file in pieces, either into memory or into a replacement for a file on disk. Both ways
 * go through receive, which builds the request, passes each piece to a keep callback, counts and
 * hashes the bytes, and sorts out which failure to report. The digest is checked only after the
 * last piece, so what was kept counts for nothing until receive has succeeded.
 */
#include "api/download.h"

#include "base/file_replacement.h"
#include "base/text.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace {

using Keep = std::function<Result<>(std::string_view piece)>;

// With the status by which others know that another try may do better.
std::unexpected<Error> broken_off()
{
    return std::unexpected(
        Error(Error::Kind::Said, 502, "The download broke off. Check the connection and try again."));
}

Request request_for(const Download& what)
{
    Request request{.unauthorized = what.with_token ? Unauthorized::SignsOut : Unauthorized::IsRejected,
                    .time_out = what.time_out,
                    .most_bytes = what.most_bytes,
                    .with_token = what.with_token,
                    .stop = what.stop,
                    .longest_silence = Seconds(60)};
    (what.from.starts_with('/') ? request.path : request.address) = what.from;
    return request;
}

Result<> receive(ApiClient& api, const Download& what, const Keep& keep)
{
    if (what.from.empty())
        return rejected(400);
    crypto::Hash hash(crypto::Hash::Kind::Sha256);
    Result<> kept;
    std::uint64_t received = 0, announced = 0, told = 0;
    auto tell = [&] {
        if (what.on_progress)
            what.on_progress(told = received, announced);
    };

    auto request = request_for(what);
    request.on_body = [&](std::string_view piece) {
        if (what.sha256)
            hash.add(piece);
        received += piece.size();
        // Returning false only ends the transfer; the reason stays in kept for the check after
        // ask.
        kept = keep(piece);
        return kept.has_value();
    };
    request.on_progress = [&](std::size_t, std::size_t length) {
        announced = length;
        // With a step of 512 KiB, 500 KiB received stays untold, 600 KiB is told, and the next
        // call comes at 1112 KiB or later.
        if (received - told >= what.progress_step)
            tell();
        return true;
    };
    auto answer = api.ask(std::move(request));

    // The order matters: a stop or a failed keep also ends the transfer early, and could otherwise
    // be reported as a fault of the connection.
    if (what.stop.stop_requested())
        return word("stopped");
    TRY(kept);
    if (!answer && answer.error() == rejected(502).error())
        return broken_off();
    TRY(answer);
    if (received != told)
        tell();
    if (what.sha256 && !equal_ignoring_ascii_case(hex_lower(hash.digest()), *what.sha256))
        return said("That download is not the file this version of Pexlo expects, so it was not used.");
    return {};
}

}

Result<Bytes> download(ApiClient& api, const Download& what)
{
    Bytes bytes;
    TRY(receive(api, what, [&](std::string_view piece) -> Result<> {
        bytes += piece;
        return {};
    }));
    return bytes;
}

Result<> download_to(ApiClient& api, const Download& what, const Path& file)
{
    FileReplacement replacement(file);
    TRY(receive(api, what, [&](std::string_view piece) { return replacement.append(piece); }));
    // Reached only when receive found nothing wrong; an earlier return skips finish, and the old
    // file stands.
    return replacement.finish();
}

}
