// The library's commands, by what they are about.
#pragma once

#include "core/commands.h"

namespace pexlo {

void add_local_commands(Commands& commands);   // the games of this PC
void add_service_commands(Commands& commands); // the user's games at the service
void add_taste_commands(Commands& commands);
void add_epic_commands(Commands& commands);

}
