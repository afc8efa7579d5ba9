// Installing, updating, repairing and removing one game. Each takes a while.
#pragma once

#include <stop_token>

#include "core/core.h"
#include "platform/pc_path.h"
#include "shop/ledger.h"

namespace pexlo {

// Tells of its way by "shop:progress". A repair may bring a new version too, and keeps no changed file in its
// place.
Result<> install_game(Core& core, ShopLedger& ledger, const std::string& app, bool repair,
                      std::stop_token stop);

// Gives the bytes freed.
Result<std::uint64_t> uninstall_game(Core& core, ShopLedger& ledger, const std::string& app);
// For a game whose disk does not come back. Its files stay where they are, which frees nothing.
Result<std::uint64_t> take_off_list(ShopLedger& ledger, const std::string& app);

// Deletes what installations left that were given up. Not while one is running.
void tidy_games_folders(const Core& core, ShopLedger& ledger);

// Where new games go.
PcPath games_folder(const Core& core, const ShopState& state);

}
