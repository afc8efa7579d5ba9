// The one place that knows every feature.
#pragma once

#include "core/commands.h"

namespace pexlo {

void add_commands(Commands& commands);

// Makes each feature's state and starts what runs beside the windows.
Result<> start_features(Core& core);

}
