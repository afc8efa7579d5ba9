#pragma once

#include "core/core.h"

namespace pexlo {

// What is looked after now and then: the profile after the start, updates, the vault's lock and its copy for
// the phone.
void begin_upkeep(Core& core);

}
