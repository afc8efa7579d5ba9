// What two devices of one person reckon when the holder of the keys hands them to a newcomer.
#pragma once

#include "e2e/formats/identity.h"
#include "records/link.h"

namespace pexlo {

struct Meeting {
    Bytes link_id;          // 16 bytes
    Bytes newcomer, holder; // the public keys that each made for this link
    Secret scanned;         // the secret of the QR code; empty when there was none
};

std::unexpected<Error> link_error(LinkError kind);

// Both devices show them.
std::string meeting_digits(const Meeting& meeting);
// Only whoever saw the QR code can make it.
bool proves_scan(const Meeting& meeting, std::string_view proof);

Result<std::string> seal_handoff(const Meeting& meeting, const Secret& holder_secret,
                                 const OwnIdentity& identity);
// Without a user name, and not yet compared with anything.
Result<OwnIdentity> open_handoff(const Meeting& meeting, const Secret& newcomer_secret,
                                 std::string_view handoff);

}
