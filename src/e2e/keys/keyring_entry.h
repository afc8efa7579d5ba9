// The identity as the system's keyring keeps it between runs.
#pragma once

#include "e2e/state.h"

namespace pexlo {

// Empty when there is none; an error when the keyring does not say.
Result<Secret> load_e2e_identity_secret(Core& core);
// Until the person has answered its question, which may take all day. False when it stays locked.
bool await_keyring(Core& core);
// An empty one removes the entry.
Result<> store_e2e_identity_secret(const Stay& stay, const Secret& entry);
void remove_left_over_identity_secret(Core& core);

Secret keyring_entry_of(const OwnIdentity& identity);
// For what this PC keeps sealed beside the keyring: it ends with the identity.
Secret key_beside_keyring(const OwnIdentity& identity, std::string_view purpose);
// None when the entry is damaged.
std::optional<OwnIdentity> identity_in(const Secret& entry);

}
