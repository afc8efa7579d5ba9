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

// The number that a folder has on its disk; 0 when it is not there.
std::uint64_t number_of(const Path& folder);
// Where nothing is left of a game: whether its disk is missing too. Then the folder that held it is gone, or
// an empty one stands in its place, with another number. Else somebody deleted the game.
bool is_disk_away(const Path& game, std::uint64_t holder);
std::unexpected<Error> disk_is_away();

// Where the build lies, or lay before somebody deleted it. People move a game to another disk and leave a
// link: it is the place that the link leads to.
Result<Path> folder_of(const Platform& system, const InstalledBuild& build);

// Those whose folder is there.
std::vector<ScannedGame> shop_installed_games(const Platform& system, const Path& data_folder);

// Only with what its signed build says, and never as administrator.
Result<> start_installed_build(const Platform& system, const InstalledBuild& build);

}
