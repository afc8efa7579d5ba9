// The launchers that Pexlo reads, as it presents them to a new user.
#pragma once

#include <vector>

#include "core/commands.h"
#include "records/games.h"

namespace pexlo {

// Every launcher in its order, with the games found of it.
std::vector<LauncherScan> onboarding_scan(Core& core);

void add_launcher_commands(Commands& commands);

}
