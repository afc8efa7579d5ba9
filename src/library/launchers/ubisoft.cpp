/*
 * Lists the installed games from the registry: each subkey of the launcher's "Installs" gives the
 * id, its "InstallDir" the folder, and the last part of that folder the name. Entries without an
 * id or a name are dropped.
 */
#include <algorithm>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

// The launcher lists its own folder among the games.
bool is_launcher_itself(std::string_view name)
{
    // Joining the words lets one spelling match several: "Ubisoft Game Launcher" becomes
    // "ubisoftgamelauncher" once lowered.
    std::string squeezed;
    for (auto word : words(name))
        squeezed += word;
    constexpr std::string_view names[] = {"uplay", "ubisoft", "launcher", "ubisoftconnect",
                                          "ubisoftgamelauncher"};
    return std::ranges::find(names, to_lower(squeezed)) != std::end(names);
}

}

std::vector<ScannedGame> scan_ubisoft(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto list = SoftwareKey::open(system, "Ubisoft\\Launcher\\Installs");
    // Without the key there is nothing to list, and the result is empty.
    for (const auto& key : list ? list->subkeys() : std::vector<SoftwareKey>()) {
        auto folder = tidy_folder(key.text("InstallDir").value_or(""));
        auto name = std::string(file_name(folder));
        auto id = std::string(trim(key.name()));
        if (!id.empty() && !name.empty() && !is_launcher_itself(name))
            games.push_back({id, name, folder, {}, GameSource::Ubisoft});
    }
    return games;
}

bool ubisoft_present(const Platform& system)
{
    return SoftwareKey::open(system, "Ubisoft\\Launcher").has_value();
}

}
