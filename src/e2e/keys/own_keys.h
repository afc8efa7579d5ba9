// The account's own keys on this PC: made, published, restored, replaced, forgotten.
#pragma once

#include "e2e/state.h"

namespace pexlo {

E2eStatus e2e_status_snapshot(Core& core);
Result<RecoveryKey> recovery_key_view(Core& core);
// The account's signature on what it wrote, also before it got the present keys.
std::vector<Bytes> own_sign_keys(Core& core, const OwnIdentity& own);
// For texts that a page keeps on this PC. It is there without the service too, and gone after a sign-out.
Result<Secret> key_for_kept_texts(Core& core);

void confirm_recovery_saved(Core& core);
void mark_phone_offered(Core& core);
void finish_recovery_offer_phone(const Stay& stay); // a second device has the keys now

// New keys in place of the published ones.
Result<E2eStatus> reset_e2e_keys(Core& core);
Result<E2eStatus> restore_e2e_keys(Core& core, const Secret& recovery_text);
// Keeps what another device handed over, if it is this account's published identity. Where this PC had other
// keys of the account, the device must have scanned its code: somebody who knows the password can publish
// keys and answer in the name of the user's phone, but not do that.
Result<> adopt_handed_keys(const Stay& stay, OwnIdentity identity, bool scanned);
// Asks the service whether this PC's keys are still the account's. When newer ones are, it goes without keys
// until it gets those. Fails when there is no answer.
Result<> look_for_newer_keys(const Stay& stay, Milliseconds time_out = Seconds(20));

void forget_e2e_on_sign_out(Core& core, SignOut who);

}
