#pragma once

#include "e2e/e2e.h"

namespace pexlo {

// The vault's file sealed once more, for the devices of this account alone. docs/vault.md has the layout.
Result<Bytes> seal_vault_phone_copy(const OwnIdentity& account, std::string_view file,
                                    std::uint64_t unix_millis);

}
