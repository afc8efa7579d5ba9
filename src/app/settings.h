#pragma once

#include "core/core.h"

namespace pexlo {

// Reads what the last run kept, and from then on keeps every change.
void load_settings(Core& core);

}
