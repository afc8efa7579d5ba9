#include "base/text.h"
#include "library/launchers/readers.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

// Battle.net keeps no list that could be read, but each of its games registers how to remove it.
std::vector<ScannedGame> scan_battlenet(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto list = SoftwareKey::open(system, "Microsoft\\Windows\\CurrentVersion\\Uninstall");
    for (const auto& key : list ? list->subkeys() : std::vector<SoftwareKey>()) {
        auto publisher = ascii_lower(key.text("Publisher").value_or(""));
        if (!publisher.contains("blizzard") && !publisher.contains("activision"))
            continue;
        auto name = key.text("DisplayName").value_or("");
        auto lower = ascii_lower(name);
        if (name.empty() || lower.starts_with("battle.net") || lower.contains("redistributable") ||
            (lower.contains("launcher") && lower.contains("blizzard")))
            continue;
        auto id = std::string(trim(key.name()));
        auto folder = tidy_folder(key.text("InstallLocation").value_or(""));
        if (!id.empty() && !folder.empty())
            games.push_back({id, name, folder, {}, GameSource::BattleNet});
    }
    return games;
}

bool battlenet_present(const Platform& system)
{
    return is_folder(*system.drives, join(program_data_dir, "Battle.net"));
}

}
