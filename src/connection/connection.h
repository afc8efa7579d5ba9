// The account on this PC, and what passes between the program and the service in the background.
#pragma once

#include "core/commands.h"

namespace pexlo {

void make_connection(Core& core);
void begin_connection(Core& core); // starts the loops
void add_connection_commands(Commands& commands);

}
