// Ciphers, hashes, key agreement and signatures. Nothing here knows a format of Pexlo's, and input of a wrong
// length is refused like any other bad input.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "base/digest.h"
#include "base/result.h"
#include "base/secret.h"

namespace pexlo::crypto {

constexpr std::size_t key_size = 32; // of every key here, secret or public
constexpr std::size_t nonce_size = 12;
constexpr std::size_t long_nonce_size = 24;
constexpr std::size_t tag_size = 16;
constexpr std::size_t signature_size = 64;

Result<Secret> random_secret(std::size_t count = key_size);

// ChaCha20-Poly1305, or XChaCha20-Poly1305 when the nonce is a long one: the ciphertext, then its tag.
// `bound` is not encrypted and not part of the result, but nothing opens without the same bytes.
// The result is added to the end of `out`, which a failure leaves as it was.
Result<> encrypt_onto(Bytes& out, const Secret& key, std::string_view nonce, std::string_view bound,
                      std::string_view plain);
[[nodiscard]] bool decrypt_onto(Bytes& out, const Secret& key, std::string_view nonce, std::string_view bound,
                                std::string_view sealed);
std::optional<Bytes> decrypt(const Secret& key, std::string_view nonce, std::string_view bound,
                             std::string_view sealed);
// For what must not stay behind in memory.
std::optional<Secret> decrypt_secret(const Secret& key, std::string_view nonce, std::string_view bound,
                                     std::string_view sealed);

// A random nonce of 12 bytes, the ciphertext, its tag.
Result<Bytes> seal(const Secret& key, std::string_view bound, std::string_view plain);
std::optional<Bytes> open(const Secret& key, std::string_view bound, std::string_view sealed);
std::optional<Secret> open_secret(const Secret& key, std::string_view bound, std::string_view sealed);

Bytes sha512(std::string_view bytes);
Bytes hmac_sha256(std::string_view key, std::string_view message);
Bytes hmac_sha512(std::string_view key, std::string_view message);
Bytes hmac_sha1(std::string_view key, std::string_view message); // for two-factor codes, which prescribe it
// RFC 5869 with SHA-256, 32 bytes. No salt is an empty one.
Secret hkdf(std::string_view salt, std::string_view input, std::string_view info);

// The digest of bytes that come piece by piece.
class Hash {
public:
    enum class Kind { Sha256, Sha512, Blake2b512 };

    explicit Hash(Kind kind);
    Hash(Hash&&) noexcept;
    Hash& operator=(Hash&&) noexcept;
    ~Hash();

    Hash& add(std::string_view bytes);
    // Of everything added so far.
    Bytes digest() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Argon2id, version 19, with a salt of 16 bytes: 32 bytes. None when the costs are impossible or the memory
// is not to be had.
std::optional<Secret> argon2id(const Secret& password, std::string_view salt, std::uint32_t memory_kib,
                               std::uint32_t passes, std::uint32_t lanes);

// X25519. Any 32 random bytes are a secret key.
Bytes x25519_public(const Secret& secret);
// None for a key of small order: the result would be zeros, known to everybody.
std::optional<Secret> x25519(const Secret& secret, std::string_view other_public);

// An Ed25519 key pair.
class SigningKey {
public:
    // From 32 bytes; any will do.
    explicit SigningKey(const Secret& seed);

    Secret seed() const;
    std::string_view public_key() const;
    Bytes sign(std::string_view message) const;

private:
    Secret pair_; // the seed, then the public key
};

// False also for keys of small order, under which anybody can sign.
bool verify(std::string_view public_key, std::string_view message, std::string_view signature);

}
