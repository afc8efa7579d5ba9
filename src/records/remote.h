// What the user's phone asks of this PC. Three layers, each a JSON text inside the one around it: the
// envelope that the service carries, a SignedText (e2e.h), the request.
#pragma once

#include "base/record.h"

namespace pexlo {

struct RemoteEnvelope {
    std::string signedText, device;
    RECORD_CITED(RemoteEnvelope, "Carried", KEYED(signedText, "signed"), device)
};

struct RemoteRequest {
    std::string action; // "play", "stop", "linkon", "linkoff", "soundon", "soundoff"
    std::string slug, device;
    std::int64_t at = 0; // unix milliseconds
    std::string nonce;
    RECORD_CITED(RemoteRequest, "Ask", action, slug, device, at, nonce)
};

}
