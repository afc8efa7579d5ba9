/*
 * Wraps libsodium, OpenSSL and the Argon2 library behind functions that take views and return
 * Bytes or Secret. The libraries mostly take bare pointers, so lengths are checked here before a
 * call. Sealing and opening all end in encrypt_onto and decrypt_onto, which append to a buffer
 * through write_onto; the other forms add a nonce or wrap the result as a Secret. Bad input from
 * outside gives an empty result, false or an error, while a secret key of the wrong length ends
 * the program.
 */
#include "crypto/crypto.h"

#include <argon2.h>
#include <cstdlib>
#include <openssl/evp.h>
#include <sodium.h>

#include "base/random.h"

namespace pexlo::crypto {

namespace {

// Without this the library works too, but does not pick the fast code for this processor.
[[maybe_unused]] const int sodium_started = sodium_init();

// An empty view may hold a null pointer; the libraries get a valid address instead.
const unsigned char* raw(std::string_view bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.empty() ? "" : bytes.data());
}

unsigned char* writable(Bytes& bytes, std::size_t offset = 0)
{
    return reinterpret_cast<unsigned char*>(bytes.data()) + offset;
}

// Must come before a cipher call, since the ciphers read fixed lengths from the key and nonce
// pointers.
bool fits_the_cipher(const Secret& key, std::string_view nonce)
{
    return key.size() == key_size && (nonce.size() == nonce_size || nonce.size() == long_nonce_size);
}

// The program makes its own secret keys: one of another length is a fault that must not go on to sign.
const unsigned char* own_key(const Secret& key)
{
    if (key.size() != key_size)
        std::abort();
    return raw(key.reveal());
}

// Lets `write` fill `count` new bytes at the end of `out`, without clearing them first.
template <class Write>
bool write_onto(Bytes& out, std::size_t count, Write write)
{
    auto before = out.size();
    bool written = false;
    // For 5 bytes of plain text `count` is 21, the text and its tag. On failure the returned size
    // is the old one, so `out` ends as it began.
    out.resize_and_overwrite(before + count, [&](char* data, std::size_t) {
        written = write(reinterpret_cast<unsigned char*>(data) + before) == 0;
        return written ? before + count : before;
    });
    return written;
}

// Moves the bytes instead of copying them, so that no second plain buffer is made.
std::optional<Secret> as_secret(std::optional<Bytes>&& bytes)
{
    if (!bytes)
        return std::nullopt;
    return Secret(std::move(*bytes));
}

// OpenSSL's hashes use the processor's own instructions, which counts when whole files pass through.
Bytes hmac(const char* hash, std::size_t size, std::string_view key, std::string_view message)
{
    Bytes digest(size, '\0');
    // Only a fault in the library or its setup can fail here, not the caller's input, so there is
    // no error to hand back.
    if (!EVP_Q_mac(nullptr, "HMAC", nullptr, hash, nullptr, raw(key), key.size(), raw(message),
                   message.size(), writable(digest), digest.size(), nullptr))
        std::abort();
    return digest;
}

}

Result<Secret> random_secret(std::size_t count)
{
    auto bytes = random_bytes(count);
    if (!bytes)
        return std::unexpected(bytes.error());
    return Secret(std::move(*bytes));
}

Result<> encrypt_onto(Bytes& out, const Secret& key, std::string_view nonce, std::string_view bound,
                      std::string_view plain)
{
    // A nonce of any length other than 12 picks the second cipher, but fits_the_cipher below
    // refuses all except 24 before it is called.
    auto* cipher = nonce.size() == nonce_size ? crypto_aead_chacha20poly1305_ietf_encrypt
                                              : crypto_aead_xchacha20poly1305_ietf_encrypt;
    auto write = [&](unsigned char* place) {
        return cipher(place, nullptr, raw(plain), plain.size(), raw(bound), bound.size(), nullptr, raw(nonce),
                      raw(key.reveal()));
    };
    // The order of the two tests matters: nothing is written, and the cipher does not run, unless
    // the lengths fit.
    if (!fits_the_cipher(key, nonce) || !write_onto(out, plain.size() + tag_size, write))
        return said("It could not be encrypted.");
    return {};
}

bool decrypt_onto(Bytes& out, const Secret& key, std::string_view nonce, std::string_view bound,
                  std::string_view sealed)
{
    auto* cipher = nonce.size() == nonce_size ? crypto_aead_chacha20poly1305_ietf_decrypt
                                              : crypto_aead_xchacha20poly1305_ietf_decrypt;
    auto write = [&](unsigned char* place) {
        return cipher(place, nullptr, nullptr, raw(sealed), sealed.size(), raw(bound), bound.size(),
                      raw(nonce), raw(key.reveal()));
    };
    // The size is tested before the subtraction, because it is unsigned: 15 minus 16 would wrap
    // round to a huge count.
    return fits_the_cipher(key, nonce) && sealed.size() >= tag_size &&
           write_onto(out, sealed.size() - tag_size, write);
}

std::optional<Bytes> decrypt(const Secret& key, std::string_view nonce, std::string_view bound,
                             std::string_view sealed)
{
    std::optional<Bytes> plain(std::in_place);
    if (!decrypt_onto(*plain, key, nonce, bound, sealed))
        plain.reset();
    return plain;
}

std::optional<Secret> decrypt_secret(const Secret& key, std::string_view nonce, std::string_view bound,
                                     std::string_view sealed)
{
    return as_secret(decrypt(key, nonce, bound, sealed));
}

// The result is the nonce with the sealed text appended: "plain" gives 12 + 5 + 16 = 33 bytes.
Result<Bytes> seal(const Secret& key, std::string_view bound, std::string_view plain)
{
    auto nonce = TRY(random_bytes(nonce_size));
    // A copy, because `sealed` grows while the cipher reads the nonce; a view into the same buffer
    // could be left pointing at freed memory.
    auto sealed = nonce;
    TRY(encrypt_onto(sealed, key, nonce, bound, plain));
    return sealed;
}

std::optional<Bytes> open(const Secret& key, std::string_view bound, std::string_view sealed)
{
    // substr throws when its start lies past the end, so short input has to leave here. Exactly 12
    // bytes pass and are then refused by decrypt_onto for want of a tag.
    if (sealed.size() < nonce_size)
        return std::nullopt;
    return decrypt(key, sealed.substr(0, nonce_size), bound, sealed.substr(nonce_size));
}

std::optional<Secret> open_secret(const Secret& key, std::string_view bound, std::string_view sealed)
{
    return as_secret(open(key, bound, sealed));
}

Bytes sha512(std::string_view bytes)
{
    Bytes digest(crypto_hash_sha512_BYTES, '\0');
    crypto_hash_sha512(writable(digest), raw(bytes), bytes.size());
    return digest;
}

Bytes hmac_sha256(std::string_view key, std::string_view message)
{
    return hmac("SHA256", 32, key, message);
}

Bytes hmac_sha512(std::string_view key, std::string_view message)
{
    return hmac("SHA512", 64, key, message);
}

Bytes hmac_sha1(std::string_view key, std::string_view message)
{
    return hmac("SHA1", 20, key, message);
}

// Extract, then expand. One round of expansion is enough because the 32 bytes wanted are just one
// SHA-256 digest; the byte 1 at the end is that round's number.
Secret hkdf(std::string_view salt, std::string_view input, std::string_view info)
{
    Secret extracted(hmac_sha256(salt, input));
    return Secret(hmac_sha256(extracted.reveal(), std::string(info) + '\x01'));
}

struct Hash::State {
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context{EVP_MD_CTX_new(), EVP_MD_CTX_free};
};

Hash::Hash(Kind kind) : state_(std::make_unique<State>())
{
    auto* method = kind == Kind::Sha256   ? EVP_sha256()
                   : kind == Kind::Sha512 ? EVP_sha512()
                                          : EVP_blake2b512();
    if (!EVP_DigestInit_ex(state_->context.get(), method, nullptr))
        std::abort();
}

// Defaulted here and not in the header, because destroying the unique_ptr needs the complete
// State. A Hash that was moved from has no state and must not be used until it is assigned again.
Hash::Hash(Hash&&) noexcept = default;
Hash& Hash::operator=(Hash&&) noexcept = default;
Hash::~Hash() = default;

Hash& Hash::add(std::string_view bytes)
{
    EVP_DigestUpdate(state_->context.get(), bytes.data(), bytes.size());
    return *this;
}

Bytes Hash::digest() const
{
    // Finishing a digest ends its context, so a copy is finished instead. More bytes can be added
    // afterwards, and digest can be called again.
    State copy;
    Bytes digest(EVP_MAX_MD_SIZE, '\0');
    unsigned size = 0;
    if (!EVP_MD_CTX_copy_ex(copy.context.get(), state_->context.get()) ||
        !EVP_DigestFinal_ex(copy.context.get(), writable(digest), &size))
        std::abort();
    // The buffer has room for the longest digest, 64 bytes, and is cut to the real size: 32 for
    // SHA-256.
    digest.resize(size);
    return digest;
}

std::optional<Secret> argon2id(const Secret& password, std::string_view salt, std::uint32_t memory_kib,
                               std::uint32_t passes, std::uint32_t lanes)
{
    // libsodium takes the salt without its length and reads 16 bytes, so another size must not get
    // that far.
    if (salt.size() != crypto_pwhash_argon2id_SALTBYTES)
        return std::nullopt;
    Bytes key(key_size, '\0');
    // Both calls give zero for success. libsodium wants the memory in bytes, so 64 KiB becomes
    // 65536; widening first keeps 4194304 KiB from overflowing 32 bits.
    auto text = password.reveal();
    // libsodium is nearly twice as fast, but knows one lane only.
    auto failed = lanes == 1 ? crypto_pwhash_argon2id(writable(key), key.size(), text.data(), text.size(),
                                                      raw(salt), passes, std::size_t{memory_kib} * 1024,
                                                      crypto_pwhash_argon2id_ALG_ARGON2ID13)
                             : argon2id_hash_raw(passes, memory_kib, lanes, text.data(), text.size(),
                                                 salt.data(), salt.size(), key.data(), key.size());
    // Wrapped before the result is looked at, so the buffer is a Secret on failure too.
    Secret derived(std::move(key));
    if (failed)
        return std::nullopt;
    return derived;
}

Bytes x25519_public(const Secret& secret)
{
    Bytes key(key_size, '\0');
    crypto_scalarmult_base(writable(key), own_key(secret));
    return key;
}

std::optional<Secret> x25519(const Secret& secret, std::string_view other_public)
{
    Bytes shared(key_size, '\0');
    // The length is tested first because crypto_scalarmult reads 32 bytes whatever it is given. It
    // returns nonzero when the shared result is all zeros.
    if (other_public.size() != key_size ||
        crypto_scalarmult(writable(shared), own_key(secret), raw(other_public)))
        return std::nullopt;
    return Secret(std::move(shared));
}

// libsodium writes 64 bytes into `pair`: the seed, then the public key. The separate public half
// is required by the call but not kept.
SigningKey::SigningKey(const Secret& seed)
{
    Bytes pair(crypto_sign_SECRETKEYBYTES, '\0');
    unsigned char public_half[key_size];
    crypto_sign_seed_keypair(public_half, writable(pair), own_key(seed));
    pair_ = Secret(std::move(pair));
}

Secret SigningKey::seed() const
{
    return Secret::copy_of(pair_.reveal().substr(0, key_size));
}

// A view into pair_, so it must not outlive this key.
std::string_view SigningKey::public_key() const
{
    return pair_.reveal().substr(key_size);
}

Bytes SigningKey::sign(std::string_view message) const
{
    Bytes signature(signature_size, '\0');
    crypto_sign_detached(writable(signature), nullptr, raw(message), message.size(), raw(pair_.reveal()));
    return signature;
}

bool verify(std::string_view public_key, std::string_view message, std::string_view signature)
{
    // The lengths come first, as the library reads 64 and 32 bytes through bare pointers.
    return public_key.size() == key_size && signature.size() == signature_size &&
           crypto_sign_verify_detached(raw(signature), raw(message), message.size(), raw(public_key)) == 0;
}

}
