#pragma once

#include "platform/gamepads.h"

namespace pexlo {

// Through /dev/uinput.
std::shared_ptr<Gamepads> linux_gamepads();

}
