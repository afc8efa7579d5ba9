#pragma once

#include "core/commands.h"

namespace pexlo {

void add_app_commands(Commands& commands);

}
