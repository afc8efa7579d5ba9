#pragma once

#include <optional>
#include <string_view>

#include "base/result.h"
#include "base/secret.h"

namespace pexlo {

// The system's keeper of this user's secrets, by name ("device-token").
class SecretStore {
public:
    virtual ~SecretStore() = default;
    virtual Result<std::optional<Secret>> read(std::string_view name) = 0;
    virtual Result<> write(std::string_view name, const Secret& secret) = 0;
    virtual Result<> remove(std::string_view name) = 0; // one that is not there counts as removed
    // Where a secret was replaced while the system could not be reached, it still has the earlier one. It
    // goes here, without a question to the person; this may take a while.
    virtual void forget_replaced() {}
    // Some are in a file of the program's own, because the system would not keep them.
    virtual bool makes_do_with_a_file() { return false; }
    // The person was asked for a password and did not give it, so what lies there could not be read.
    virtual bool stays_locked() { return false; }
};

}
