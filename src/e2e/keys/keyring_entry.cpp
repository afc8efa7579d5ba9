#include "e2e/keys/keyring_entry.h"

#include "base/log.h"
#include "base/text.h"
#include "core/keyring.h"

namespace pexlo {

namespace {

constexpr std::string_view entry_name = "e2e-identity";
// Messages wait meanwhile. Once the person has left its question open, what comes next does not wait as long.
constexpr Milliseconds patience = Seconds(30), patience_after_none = Seconds(2);
constexpr Milliseconds patience_with_change =
    Seconds(5); // which lasts by then, also where a question is open

Result<Secret> read_entry(Core& core)
{
    auto& is_silent = core.e2e->keyring_is_silent;
    auto entry = read_from_keyring(core, entry_name, is_silent ? patience_after_none : patience);
    is_silent = entry == keyring_is_silent();
    return entry;
}

// Whoever comes to the keyring first after a sign-out does this, so that it never hits the next account's
// entry. Called with the keyring's lock held.
void settle_sign_out(Core& core)
{
    if (!std::exchange(core.e2e->held.lock()->keyring_entry_left_over, false))
        return;
    core.e2e->keyring_is_silent = false; // It was about the former account's entry.
    if (auto removed = keep_in_keyring(core, entry_name, {}, patience_with_change); !removed)
        log_warning("The encryption keys stay in the keyring: {}", removed.error().message());
}

}

Result<Secret> load_e2e_identity_secret(Core& core)
{
    std::scoped_lock lock(core.e2e->keyring_lock);
    settle_sign_out(core);
    // Each look would leave one more thread behind until the person answers, and one waits for that already.
    if (core.e2e->keyring_is_silent && core.e2e->awaits_keyring)
        return keyring_is_silent();
    return read_entry(core);
}

bool await_keyring(Core& core)
{
    bool answered = read_from_keyring(core, entry_name).has_value();
    if (answered)
        core.e2e->keyring_is_silent = false; // Some ask at every look: the person gets time for that one too.
    return answered;
}

Result<> store_e2e_identity_secret(const Stay& stay, const Secret& entry)
{
    std::scoped_lock lock(stay.core.e2e->keyring_lock);
    settle_sign_out(stay.core);
    if (!stay.lasts())
        return unpaired();
    auto kept = keep_in_keyring(stay.core, entry_name, entry, patience_with_change);
    // While the system asks the person for a password, it may have put the entry elsewhere.
    if (!kept && read_entry(stay.core) == entry)
        return {};
    return kept;
}

void remove_left_over_identity_secret(Core& core)
{
    std::scoped_lock lock(core.e2e->keyring_lock);
    settle_sign_out(core);
}

Secret keyring_entry_of(const OwnIdentity& identity)
{
    return Secret(base64_encode(identity_secret_bytes(identity.keys, identity.user_id).reveal()));
}

Secret key_beside_keyring(const OwnIdentity& identity, std::string_view purpose)
{
    return crypto::hkdf(identity.user_id, identity.keys.x25519_secret.reveal(), purpose);
}

std::optional<OwnIdentity> identity_in(const Secret& entry)
{
    return identity_from_secret(Secret(base64_decode(entry.reveal()).value_or("")).reveal());
}

}
