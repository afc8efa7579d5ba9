// The identity as the system's keyring keeps it between runs.
#pragma once

#include "e2e/state.h"

namespace pexlo {

// Empty when there is none; an error when the keyring does not say.
Result<Secret> load_e2e_identity_secret(Core& core);
// An empty one removes the entry.
Result<> store_e2e_identity_secret(const Stay& stay, const Secret& entry);
void remove_left_over_identity_secret(Core& core);

Secret keyring_entry_of(const OwnIdentity& identity);
// None when the entry is damaged or another account's.
std::optional<OwnIdentity> identity_in(const Secret& entry, const UserId& user_id);

}
