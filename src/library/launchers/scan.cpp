#include "library/launchers/scan.h"

#include <set>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "library/launchers/steam.h"
#include "platform/pc_files.h"

namespace pexlo {

std::vector<ScannedGame> scan_installed_games(const Platform& system)
{
    std::vector<ScannedGame> games;
    std::set<std::string> keys;
    for (auto* scan : {scan_steam, scan_epic_manifests, scan_gog, scan_ubisoft, scan_ea, scan_riot,
                       scan_battlenet, scan_xbox})
        for (auto& game : scan(system)) {
            if (!is_utf8(game.external_id) || !is_utf8(game.name) ||
                !is_folder(*system.drives, game.install_dir))
                continue;
            if (keys.insert(game.key()).second)
                games.push_back(std::move(game));
        }
    return games;
}

}
