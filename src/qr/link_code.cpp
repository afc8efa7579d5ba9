/*
 * Makes the keys for linking two devices, packs them into the text of a code, and decides how long
 * that code counts as valid.
 */
#include "qr/link_code.h"

#include "base/argument.h"
#include "base/text.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace {

constexpr char version = 1;
constexpr Seconds longest_life = Hours(1);

}

Result<LinkKeys> make_link_keys()
{
    auto private_key = TRY(crypto::random_secret());
    auto secret = TRY(crypto::random_secret());
    // Braces are evaluated from left to right, so the public key is computed before private_key is
    // moved from.
    return LinkKeys{crypto::x25519_public(private_key), std::move(private_key), std::move(secret)};
}

Result<std::string> link_code_text(std::string_view service, LinkRole role, std::string_view id,
                                   const LinkKeys& keys)
{
    auto id_bytes = uuid_bytes(id);
    if (!id_bytes)
        return rejected(502);
    std::string payload{version, static_cast<char>(role)};
    payload += *id_bytes;
    payload += keys.public_key;
    payload += keys.secret.reveal();
    auto text = std::string(service) + "/l#" + base64url_encode(payload);
    // The payload holds the secret in plain bytes.
    wipe(payload);
    return text;
}

Seconds life_of_code(std::int64_t expires_at, std::int64_t now)
{
    // 300 seconds stay 300; 0, a negative span or 7,200 become 600.
    Seconds life(expires_at - now);
    return life <= Seconds(0) || life > longest_life ? usual_life_of_code : life;
}

}
