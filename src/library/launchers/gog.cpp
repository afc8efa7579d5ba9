/*
 * Lists the games below the registry's GOG.com key, one subkey each, and tells whether GOG has
 * left a key at all.
 */
#include "library/launchers/readers.h"

namespace pexlo {

std::vector<ScannedGame> scan_gog(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto list = SoftwareKey::open(system, "GOG.com\\Games");
    for (const auto& key : list ? list->subkeys() : std::vector<SoftwareKey>()) {
        auto name = key.text("gameName"), folder = key.text("path");
        if (!name || !folder || key.text("dependsOn")) // what depends on another game is an addition to it
            continue;
        // Without a gameID the subkey's own name is the id, so the subkey 1 gives GOG:1.
        games.push_back({key.text("gameID").value_or(std::string(key.name())), *name, *folder,
                         exe_name_of(key.text("exe").value_or("")), GameSource::Gog});
    }
    return games;
}

bool gog_present(const Platform& system)
{
    return SoftwareKey::open(system, "GOG.com").has_value();
}

}
