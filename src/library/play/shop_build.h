// The games that the shop installed, as the library finds and starts them. Only the shop writes its state.
#pragma once

#include "base/files.h"
#include "base/result.h"
#include "platform/platform.h"
#include "records/shop.h"
#include "store/game_key.h"

namespace pexlo {

// Such a text is safe as part of an address and as a file's name.
bool is_shop_app_id(std::string_view text);

Path shop_state_file(const Path& data_folder);
// Empty when there is none that reads.
ShopState read_shop_state(const Path& data_folder);

// Those whose folder is there.
std::vector<ScannedGame> shop_installed_games(const Platform& system, const Path& data_folder);

// Only with what its signed build says, and never as administrator.
Result<> start_installed_build(const Platform& system, const InstalledBuild& build);

}
