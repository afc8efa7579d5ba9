// Other people's keys. The first that are seen of somebody are pinned; other ones count once the user has
// accepted them.
#pragma once

#include "e2e/state.h"

namespace pexlo {

PeerSafety peer_e2e_status(Core& core, std::string_view username);

enum class Trust {
    Unverified,
    Verified,  // the user has compared the safety number
    AcceptNew, // changed keys become the accepted ones, unverified
};
Result<> trust_peer(Core& core, std::string_view username, Trust trust);

// Whose signature to expect on what that person wrote; none when their keys are not among `fetched`.
std::optional<ExpectedAuthor> expected_author(const OwnIdentity& own, const KeysByName& fetched,
                                              std::string_view username);

}
