// The PC's games: which are installed, which one runs, how long each was played.
#pragma once

#include "core/commands.h"

namespace pexlo {

Result<> make_library(Core& core); // opens the database; a failure ends the start
void begin_library(Core& core);    // starts the loops
void add_library_commands(Commands& commands);

}
