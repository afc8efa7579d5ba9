#include "crypto/trusted_keys.h"

#include <cstdlib>

#include "base/text.h"
#include "built_in_keys.h"
#include "crypto/crypto.h"

namespace pexlo::crypto {

namespace {

std::string_view setting(const char* name, const char* built_in)
{
    const char* value = std::getenv(name);
    return trim(value ? value : built_in);
}

std::unexpected<Error> no_key()
{
    return said("This copy of Pexlo has no key to check downloads with, so nothing was installed.");
}

}

Result<MinisignKey> update_key()
{
    auto key = MinisignKey::read(setting("PEXLO_UPDATE_KEY", built_in_update_key));
    if (!key)
        return no_key();
    return *std::move(key);
}

Result<Bytes> shop_key()
{
    auto key = base64_decode(setting("PEXLO_SHOP_KEY", built_in_shop_key));
    if (!key || key->size() != key_size)
        return no_key();
    return *std::move(key);
}

}
