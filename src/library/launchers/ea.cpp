#include <algorithm>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

std::vector<ScannedGame> scan_ea(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto list = SoftwareKey::open(system, "EA Games");
    for (const auto& key : list ? list->subkeys() : std::vector<SoftwareKey>()) {
        auto name = std::string(trim(key.name()));
        auto folder = tidy_folder(key.text("Install Dir").value_or(""));
        if (!name.empty() && !folder.empty())
            games.push_back({name, name, folder, {}, GameSource::Ea});
    }
    return games;
}

bool ea_present(const Platform& system)
{
    constexpr std::string_view names[] = {"EA Desktop", "Electronic Arts", "Origin"};
    return std::ranges::any_of(
        names, [&](auto name) { return is_folder(*system.drives, join(program_data_dir, name)); });
}

}
