#include "library/launchers/scan.h"

#include <set>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "library/launchers/steam.h"
#include "platform/drives.h"

namespace pexlo {

std::optional<PcPath> real_folder(const Drives& drives, const PcPath& folder)
{
    auto native = is_utf8(folder) ? drives.to_native(folder) : std::nullopt;
    std::error_code error;
    if (!native || !std::filesystem::is_directory(*native, error))
        return std::nullopt;
    auto real = drives.to_windows(*native);
    return real && normalize_dir(*real) != normalize_dir(folder) ? real : folder;
}

std::vector<ScannedGame> scan_installed_games(const Platform& system)
{
    std::vector<ScannedGame> games;
    std::set<std::string> keys;
    for (auto* scan : {scan_steam, scan_epic_manifests, scan_gog, scan_ubisoft, scan_ea, scan_riot,
                       scan_battlenet, scan_xbox})
        for (auto& game : scan(system)) {
            auto folder = real_folder(*system.drives, game.install_dir);
            if (!folder || !is_utf8(game.external_id) || !is_utf8(game.name) ||
                !keys.insert(game.key()).second)
                continue;
            game.install_dir = std::move(*folder);
            games.push_back(std::move(game));
        }
    return games;
}

}
