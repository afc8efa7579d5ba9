// Games talk to Pexlo: what friends see, achievements, tickets and moments. docs/game-sdk.md is their side.
#pragma once

#include "core/commands.h"

namespace pexlo {

void make_sdk(Core& core);
void begin_sdk(Core& core); // opens the socket
void add_sdk_commands(Commands& commands);

}
