// The keys that all devices of an account share: how they are stored, proved to others, and backed up.
#pragma once

#include <memory>

#include "crypto/crypto.h"
#include "records/e2e.h"

namespace pexlo {

using UserId = Bytes; // the 16 bytes of the account's UUID

struct IdentityPublic {
    Bytes enc, sign;
    std::uint32_t generation = 0; // grows whenever the account's keys are replaced

    bool operator==(const IdentityPublic&) const = default;
};

struct E2eKeys {
    Secret x25519_secret;
    crypto::SigningKey signing_key;
    Secret recovery_key;
    IdentityPublic published; // the half that others get
};

struct OwnIdentity {
    std::string username;
    E2eKeys keys;
    UserId user_id;
};

// Never changed, only replaced: whoever holds one may go on using it.
using Identity = std::shared_ptr<const OwnIdentity>;

// How sealing and opening fail.
std::unexpected<Error> seal_error(SealError kind);

Result<E2eKeys> generate_e2e_identity(std::uint32_t generation);

// The user id and all that is secret, 104 bytes: what the keyring keeps and one device hands another.
Secret identity_secret_bytes(const E2eKeys& keys, const UserId& user_id);
// Without a user name.
std::optional<OwnIdentity> identity_from_secret(std::string_view secret);

Bytes sign_identity_certificate(const E2eKeys& keys, const UserId& user_id);

struct VerifiedIdentity {
    UserId user_id;
    IdentityPublic keys;
};
// None unless everything decodes and the certificate is the identity's own.
std::optional<VerifiedIdentity> verify_published_identity(const E2eIdentity& record);

// Eight groups of four letters and digits.
Secret recovery_key_text(const E2eKeys& keys);

Result<Bytes> seal_identity_backup(const E2eKeys& keys, const UserId& user_id);
// SealError::Unknown for a text that is no recovery key, SealError::Content for the wrong one.
Result<E2eKeys> restore_identity_backup(const UserId& user_id, const Secret& recovery_text,
                                        std::string_view backup);

}
