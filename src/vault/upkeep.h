#pragma once

#include "core/core.h"

namespace pexlo {

// Starts the loops that lock an idle vault and keep the phone's copy in line.
void begin_vault_upkeep(Core& core);

}
