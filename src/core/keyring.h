// The system's keeper of secrets may ask the person for a password first. These wait for its answer, but the
// program's end does not.
#pragma once

#include "core/core.h"

namespace pexlo {

// Empty when there is none of that name.
Result<Secret> read_from_keyring(Core& core, std::string_view name, Milliseconds patience = Hours(24));
// An empty secret removes the entry.
Result<> keep_in_keyring(Core& core, std::string_view name, const Secret& secret,
                         Milliseconds patience = Hours(24));

std::unexpected<Error> keyring_is_silent();

// Whether the person was asked for its password and did not give it.
bool keyring_stays_locked(Core& core);

}
