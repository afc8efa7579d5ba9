// Other people's keys. The first that are seen of somebody are pinned; other ones count once the user has
// accepted them.
#pragma once

#include "e2e/state.h"

namespace pexlo {

using KeysByName = std::map<std::string, PeerKeys>; // by user name in lower case

// One request for all. Whoever has no usable keys is missing; without the service, what was known last
// counts, and fails where it lacks somebody.
Result<KeysByName> fetch_user_e2e_keys(Core& core, const std::vector<std::string>& usernames,
                                       KeyLookup lookup);

// Whose name it is, as far as this PC has seen keys under it.
std::optional<UserId> load_peer_user_id(Store& store, std::string_view username);

PeerSafety peer_e2e_status(Core& core, std::string_view username);

enum class Trust {
    Unverified,
    Verified,  // the user has compared the safety number
    AcceptNew, // changed keys become the accepted ones, unverified
};
Result<> trust_peer(Core& core, std::string_view username, Trust trust);

// Whose signature to expect on what that person wrote; none when their keys cannot be had.
std::optional<ExpectedAuthor> expected_author(const OwnIdentity& own, const Signers& signers,
                                              std::string_view username);

}
