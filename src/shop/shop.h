// The game shop: claims, installs, updates, repairs and removes signed builds. The library lists and starts
// them. See docs/shop.md.
#pragma once

#include "core/commands.h"

namespace pexlo {

// Has the main window ask whether to install the app. False for a text that names none.
bool open_install_link(Core& core, std::string_view app);

void make_shop(Core& core); // also finishes a swap that a crash interrupted
void add_shop_commands(Commands& commands);

}
