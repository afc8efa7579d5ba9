// The password vault, as far as other features work for it.
#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"

namespace pexlo {

class Vault {
public:
    virtual ~Vault() = default;

    // Locks the vault when it was not used for as long as the person wants; says whether it did.
    virtual bool lock_if_idle() = 0;

    // Grows whenever the vault is saved or unlocked.
    virtual std::uint64_t changes() const = 0;
    virtual bool exists() const = 0;          // its file
    virtual bool copied_to_phone() const = 0; // the person wants that
    // The file, sealed for the person's own phone.
    virtual Result<std::string> sealed_phone_copy() = 0;
};

}
