#pragma once

#include "core/core.h"

namespace pexlo {

// Reads the profile anew shortly after the start, and then reports the library.
void begin_upkeep(Core& core);

}
