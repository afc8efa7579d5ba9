// What Steam keeps on this PC: its installed games, the hours it counted, and the names of games played
// before.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.h"
#include "store/game_key.h"

namespace pexlo {

struct SteamPlay {
    std::int64_t minutes = 0;
    std::optional<std::int64_t> last_played; // unix seconds

    bool operator==(const SteamPlay&) const = default;
};

// The one that ran last comes first: who removes Steam, or goes over to another one, leaves its folder
// behind.
std::vector<PcPath> steam_install_dirs(const Platform& system);
std::vector<ScannedGame> scan_steam(const Platform& system);

// By app id; of several Steam users of the PC the one who played longest counts.
std::map<std::string, SteamPlay> read_steam_local_config(const Platform& system);

// The games that somebody played here with Steam, installed or not, without a folder.
std::vector<ScannedGame> steam_owned_games(const Platform& system);

// Runtimes and tools that Steam installs like games.
bool is_steam_tool(std::uint32_t app_id, std::string_view name);

}
