// The one place that knows every feature.
#pragma once

#include "core/commands.h"

namespace pexlo {

void add_commands(Commands& commands);

// Makes each feature's state, as the last run left it.
Result<> make_features(Core& core);
// Starts what runs beside the windows.
void begin_features(Core& core);

}
