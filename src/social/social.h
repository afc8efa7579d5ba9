// People: their pages, what they did, what the bell tells, and the account itself.
#pragma once

#include "core/commands.h"

namespace pexlo {

void add_social_commands(Commands& commands);

}
