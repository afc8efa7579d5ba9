#include "qr/link_code.h"

#include <memory>

#include <openssl/evp.h>

#include "base/argument.h"
#include "base/random.h"
#include "base/text.h"

namespace pexlo {

namespace {

constexpr char version = 1;
constexpr std::size_t key_size = 32;

using Key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

unsigned char* octets(std::string& text)
{
    return reinterpret_cast<unsigned char*>(text.data());
}

}

Result<LinkKeys> make_link_keys()
{
    Secret secret(TRY(random_bytes(key_size)));
    Key key(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"), EVP_PKEY_free);
    std::string open(key_size, '\0'), hidden(key_size, '\0');
    std::size_t open_size = key_size, hidden_size = key_size;
    if (!key || EVP_PKEY_get_raw_public_key(key.get(), octets(open), &open_size) != 1 ||
        EVP_PKEY_get_raw_private_key(key.get(), octets(hidden), &hidden_size) != 1)
        return said("The keys for linking could not be made. Try again.");
    return LinkKeys{std::move(open), Secret(std::move(hidden)), std::move(secret)};
}

Result<std::string> link_code_text(std::string_view service, LinkRole role, std::string_view id,
                                   const LinkKeys& keys)
{
    if (!is_uuid_text(id))
        return rejected(502);
    std::string digits(id);
    std::erase(digits, '-');
    std::string payload{version, static_cast<char>(role)};
    payload += *hex_decode(digits);
    payload += keys.public_key;
    payload += keys.secret.reveal();
    auto text = std::string(service) + "/l#" + base64url_encode(payload);
    wipe(payload);
    return text;
}

}
