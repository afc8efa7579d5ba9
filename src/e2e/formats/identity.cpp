/*
 * Makes an account's keys, packs them into bytes and reads them back. Drawn, handed over or
 * restored, the keys are built by keys_from, which reads the layout that backed_up_part writes.
 * The recovery key goes along in identity_secret_bytes but not in the backup, which is sealed
 * under a key derived from it. A certificate ties the public half to the user id.
 */
#include "e2e/formats/identity.h"

#include "base/argument.h"
#include "e2e/formats/fields.h"

namespace pexlo {

namespace {

constexpr std::size_t backed_up_size = 2 * crypto::key_size + 4; // both private keys and the generation
// Twenty bytes are 160 bits, which make exactly 32 letters of five bits with none left over.
constexpr std::size_t recovery_key_size = 20, recovery_letters = 32;
constexpr std::string_view base32_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

// The caller must have checked the length: 68 bytes are read by fixed places. What follows them is
// ignored, so identity_from_secret may leave the recovery key behind them.
E2eKeys keys_from(std::string_view backed_up, std::string_view recovery_key)
{
    E2eKeys keys{.x25519_secret = Secret::copy_of(backed_up.substr(0, 32)),
                 .signing_key = crypto::SigningKey(Secret::copy_of(backed_up.substr(32, 32))),
                 .recovery_key = Secret::copy_of(recovery_key)};
    // The public keys are not in the packed bytes but worked out from the private ones, which must
    // be in place first.
    keys.published = {crypto::x25519_public(keys.x25519_secret), Bytes(keys.signing_key.public_key()),
                      number_at(backed_up, 64)};
    return keys;
}

Secret backed_up_part(const E2eKeys& keys)
{
    return Secret(joined(keys.x25519_secret.reveal(), keys.signing_key.seed().reveal(),
                         big_endian(keys.published.generation)));
}

Bytes certified_bytes(const UserId& user_id, const IdentityPublic& keys)
{
    // Label and order are part of what is signed: after a change to either, certificates made
    // before no longer verify.
    return joined("pexlo-e2e-identity-v1", user_id, keys.enc, keys.sign, big_endian(keys.generation));
}

Secret backup_key(const UserId& user_id, const Secret& recovery_key)
{
    return crypto::hkdf(user_id, recovery_key.reveal(), "pexlo-e2e-backup-v1");
}

// As people type it: in either case, with dashes or white space anywhere.
std::optional<Secret> read_recovery_key(std::string_view text)
{
    Bytes bytes;
    std::size_t letters = 0;
    unsigned pending = 0, bits = 0;
    for (auto word : words(text))
        for (char letter : word) {
            if (letter == '-')
                continue;
            auto value =
                base32_digits.find(letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 32) : letter);
            if (value == std::string_view::npos)
                return std::nullopt;
            ++letters;
            // Old bits run off the top of pending, and only the lowest are read. B then A give 1
            // and 0, so pending is 32 with ten bits; shifted right by the two bits left over, that
            // yields the byte 8.
            pending = pending << 5 | static_cast<unsigned>(value);
            if ((bits += 5) >= 8)
                bytes += static_cast<char>(pending >> (bits -= 8));
        }
    if (letters != recovery_letters)
        return std::nullopt;
    return Secret(std::move(bytes));
}

}

std::unexpected<Error> seal_error(SealError kind)
{
    return said(spelling(kind));
}

Result<E2eKeys> generate_e2e_identity(std::uint32_t generation)
{
    auto private_keys = TRY(draw(2 * crypto::key_size));
    auto recovery_key = TRY(draw(recovery_key_size));
    return keys_from(Secret(joined(private_keys.reveal(), big_endian(generation))).reveal(),
                     recovery_key.reveal());
}

Secret identity_secret_bytes(const E2eKeys& keys, const UserId& user_id)
{
    return Secret(joined(user_id, backed_up_part(keys).reveal(), keys.recovery_key.reveal()));
}

std::optional<OwnIdentity> identity_from_secret(std::string_view secret)
{
    // 16 + 68 + 20 = 104 bytes. The exact length is what makes the cuts below and in keys_from
    // hold.
    if (secret.size() != user_id_size + backed_up_size + recovery_key_size)
        return std::nullopt;
    auto keys = secret.substr(user_id_size);
    return OwnIdentity{.keys = keys_from(keys, keys.substr(backed_up_size)),
                       .user_id = UserId(secret.substr(0, user_id_size))};
}

Bytes sign_identity_certificate(const E2eKeys& keys, const UserId& user_id)
{
    return keys.signing_key.sign(certified_bytes(user_id, keys.published));
}

std::optional<VerifiedIdentity> verify_published_identity(const E2eIdentity& record)
{
    auto user_id = uuid_bytes(record.userId);
    auto enc = decode_key32(record.enc), sign = decode_key32(record.sign);
    auto certificate = decode_sig64(record.certificate);
    if (!user_id || !enc || !sign || !certificate)
        return std::nullopt;
    VerifiedIdentity identity{*user_id, {*enc, *sign, record.generation}};
    // The certificate is checked with the record's own signing key, so success does not say that
    // the user has accepted that key.
    if (!crypto::verify(*sign, certified_bytes(identity.user_id, identity.keys), *certificate))
        return std::nullopt;
    return identity;
}

Secret recovery_key_text(const E2eKeys& keys)
{
    std::string text;
    unsigned pending = 0, bits = 0;
    for (unsigned char byte : keys.recovery_key.reveal()) {
        pending = pending << 8 | byte;
        for (bits += 8; bits >= 5;) {
            // A dash is due at lengths 4, 9, 14 and so on, but is set only before a further
            // letter, so 32 letters get 7 dashes and none at the end.
            if (text.size() % 5 == 4)
                text += '-';
            text += base32_digits[pending >> (bits -= 5) & 31];
        }
    }
    return Secret(std::move(text));
}

Result<Bytes> seal_identity_backup(const E2eKeys& keys, const UserId& user_id)
{
    return crypto::seal(backup_key(user_id, keys.recovery_key), user_id, backed_up_part(keys).reveal());
}

Result<E2eKeys> restore_identity_backup(const UserId& user_id, const Secret& recovery_text,
                                        std::string_view backup)
{
    auto recovery_key = read_recovery_key(recovery_text.reveal());
    if (!recovery_key || backup.size() < crypto::nonce_size + crypto::tag_size)
        return seal_error(SealError::Unknown);
    auto opened = crypto::open_secret(backup_key(user_id, *recovery_key), user_id, backup);
    if (!opened)
        return seal_error(SealError::Content);
    // A backup may open and still have another length, which keys_from would not notice or could
    // not read.
    if (opened->size() != backed_up_size)
        return seal_error(SealError::Unknown);
    return keys_from(opened->reveal(), recovery_key->reveal());
}

}
