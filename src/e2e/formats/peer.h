// Another person's keys: those that the user has accepted, and those that the service publishes now.
#pragma once

#include "e2e/formats/identity.h"

namespace pexlo {

struct PeerKeys {
    std::string username; // as the service spells it
    PeerPin pin;          // what is sealed for and checked against
    UserId user_id;
    UserId pin_owner; // another than `user_id` when the name has passed to another account
    IdentityPublic published;
    bool changed = false; // the published keys are not the accepted ones
};

// The accepted keys.
std::optional<IdentityPublic> decode_key_pair(const PeerKeys& peer);
// The signing keys that count as this person's: the accepted one, then those before it.
std::vector<Bytes> collect_record_keys(const PeerKeys& peer);

// The pin of somebody seen for the first time.
PeerPin pin_entry_for(const IdentityPublic& identity);
bool pin_holds(const PeerPin& pin, const IdentityPublic& identity); // the generation alone is no change
PeerPin accept_new_identity(PeerPin pin, const IdentityPublic& identity);

// Twelve groups of five digits, the same on both sides.
std::string safety_number(const VerifiedIdentity& one, const VerifiedIdentity& other);

}
