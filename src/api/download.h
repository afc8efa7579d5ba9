// Files from the service or from elsewhere: with a limit, a digest, progress, and a way to stop.
//
//     auto bytes = TRY(download(*core.api, {.from = "/modules/files/" + file, .most_bytes = size}));
//     TRY(download_to(*core.api, {.from = url, .most_bytes = 300 << 20, .stop = stop.get_token()}, file));
//
// offline()                   no answer, or the other side is busy or broken
// rejected(413)               it is larger than the limit
// rejected(status)            it was refused; 403 stands for 401 too, and nobody is signed out
// word("stopped")             `stop` was asked for
// said(sentence)              it broke off, it has another digest, or the file could not be written
#pragma once

#include <cstdint>

#include "api/client.h"
#include "base/files.h"

namespace pexlo {

struct Download {
    std::string from; // a path as in Request ("/modules/files/…"), or a whole address ("https://…")
    std::uint64_t most_bytes = 0;
    std::optional<std::string> sha256; // in hexadecimal
    bool with_token = false;           // only ever to a path; a refusal of the token then signs out
    Milliseconds time_out = Hours(12); // a line that falls silent is given up long before
    // On the downloading thread, at every `progress_step` bytes and at the end. `announced` is 0 when
    // unknown.
    std::function<void(std::uint64_t received, std::uint64_t announced)> on_progress;
    std::uint64_t progress_step = 512 * 1024;
    std::stop_token stop;
};

Result<Bytes> download(ApiClient& api, const Download& what);

// Never more than a few megabytes in memory. The file appears once all is well; a failure leaves nothing
// behind, and what was there before stands.
Result<> download_to(ApiClient& api, const Download& what, const Path& file);

}
