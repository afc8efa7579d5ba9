/*
 * Declares the call that adds the window and toast commands.
 */
#pragma once

#include "core/commands.h"

namespace pexlo {

void add_window_commands(Commands& commands);

}
