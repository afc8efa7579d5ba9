/*
 * Looks up each product of a fixed table in a settings file of its own below ProgramData and takes
 * the install folder from it; id, name and program come from the table. A product whose file gives
 * no folder is left out. Whether the launcher is present depends on its folder there alone.
 */
#include <algorithm>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

constexpr std::size_t largest_settings = 1u << 20;

struct RiotProduct {
    std::string_view product, id, name, exe;
};
constexpr RiotProduct products[] = {
    {"valorant.live", "valorant", "VALORANT", "valorant-win64-shipping.exe"},
    {"league_of_legends.live", "league_of_legends", "League of Legends", "league of legends.exe"},
    {"bacon.live", "bacon", "Legends of Runeterra", "lor.exe"},
    {"lion.live", "lion", "2XKO", "2xko-win64-shipping.exe"},
};

PcPath install_path(std::string_view settings)
{
    constexpr std::string_view key = "product_install_full_path:";
    for (auto line : split(settings, '\n')) {
        line = trim(line);
        if (!line.starts_with(key))
            continue;
        auto value = trim(line.substr(key.size()));
        // A value of nothing but quotes gives npos, which min cuts to the value's length. The
        // value ends up empty, and the search goes on with the next line.
        value.remove_prefix(std::min(value.find_first_not_of("\"'"), value.size()));
        value = value.substr(0, value.find_last_not_of("\"'") + 1);
        PcPath path(value);
        // C:/Riot Games/VALORANT/live becomes C:\Riot Games\VALORANT\live.
        std::ranges::replace(path, '/', '\\');
        if (!path.empty())
            return path;
    }
    return "";
}

}

std::vector<ScannedGame> scan_riot(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto metadata = join(program_data_dir, "Riot Games\\Metadata");
    for (const auto& [product, id, name, exe] : products) {
        auto file = join(join(metadata, product), std::string(product) + ".product_settings.yaml");
        auto folder = install_path(read_file(*system.drives, file, largest_settings).value_or(""));
        if (!folder.empty())
            games.push_back(
                {std::string(id), std::string(name), folder, {std::string(exe)}, GameSource::Riot});
    }
    return games;
}

bool riot_present(const Platform& system)
{
    return is_folder(*system.drives, join(program_data_dir, "Riot Games"));
}

}
