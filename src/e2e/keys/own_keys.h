// The account's own keys on this PC: made, published, restored, replaced, forgotten.
#pragma once

#include "e2e/state.h"

namespace pexlo {

E2eStatus e2e_status_snapshot(Core& core);
Result<RecoveryKey> recovery_key_view(Core& core);

void confirm_recovery_saved(Core& core);
void mark_phone_offered(Core& core);
void finish_recovery_offer_phone(const Stay& stay); // a second device has the keys now

// New keys in place of the published ones.
Result<E2eStatus> reset_e2e_keys(Core& core);
Result<E2eStatus> restore_e2e_keys(Core& core, const Secret& recovery_text);
// Keeps what another device handed over, if it is this account's published identity.
Result<> adopt_handed_keys(const Stay& stay, OwnIdentity identity);

void forget_e2e_on_sign_out(Core& core);

}
