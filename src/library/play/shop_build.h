// Starting a game that the shop installed.
#pragma once

#include "base/result.h"
#include "platform/platform.h"
#include "records/shop.h"

namespace pexlo {

// Only with what its signed build says, and never as administrator.
Result<> start_installed_build(const Platform& system, const InstalledBuild& build);

}
