/*
 * Lets add_e2e_commands register the commands for communities' channels.
 */
#pragma once

#include "core/commands.h"

namespace pexlo {

void add_channel_key_commands(Commands& commands);

}
