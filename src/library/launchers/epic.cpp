#include <algorithm>
#include <set>

#include "base/text.h"
#include "library/launchers/epic_catalog.h"
#include "library/launchers/readers.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

constexpr std::size_t largest_manifest = 4u << 20;

bool is_manifest(std::string_view name)
{
    return equal_ignoring_ascii_case(file_extension(name), "item");
}

// Tools, engines and additions to other games have manifests of the same kind.
bool is_no_game(const json& manifest)
{
    constexpr std::string_view others[] = {"addons", "plugins", "editors", "engines"};
    auto categories = manifest.find("AppCategories");
    return categories != manifest.end() && categories->is_array() &&
           std::ranges::any_of(*categories, [&](const json& category) {
               return category.is_string() &&
                      std::ranges::find(others, ascii_lower(category.get_ref<const std::string&>())) !=
                          std::end(others);
           });
}

std::vector<std::string> exe_names(const json& manifest)
{
    std::set<std::string> names;
    if (auto program = json_get_str(manifest, "LaunchExecutable"))
        for (auto& name : exe_name_of(*program))
            names.insert(std::move(name));
    if (auto processes = manifest.find("ProcessNames"); processes != manifest.end() && processes->is_array())
        for (const auto& process : *processes)
            if (process.is_string())
                if (auto name = trim(process.get_ref<const std::string&>()); !name.empty())
                    names.insert(ascii_lower(name));
    return {names.begin(), names.end()};
}

std::optional<ScannedGame> read_epic_manifest_item(std::string_view text)
{
    auto manifest = read_json(text);
    auto name = json_get_str(manifest, "DisplayName"), app = json_get_str(manifest, "AppName"),
         folder = json_get_str(manifest, "InstallLocation");
    if (!name || !app || !folder)
        return std::nullopt;
    auto incomplete = manifest.find("bIsIncompleteInstall");
    if (incomplete != manifest.end() && *incomplete == true)
        return std::nullopt;
    if (json_get_str(manifest, "MainGameAppName").value_or(*app) != *app || is_no_game(manifest))
        return std::nullopt;
    return ScannedGame{*app, *name, *folder, exe_names(manifest), GameSource::Epic};
}

}

std::vector<ScannedGame> scan_epic_manifests(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto folder = join(program_data_dir, "Epic\\EpicGamesLauncher\\Data\\Manifests");
    read_files_in(system, folder, is_manifest, largest_manifest, [&](std::string_view text) {
        if (auto game = read_epic_manifest_item(text))
            games.push_back(std::move(*game));
    });
    return games;
}

bool epic_present(const Platform& system)
{
    return is_folder(*system.drives, join(program_data_dir, "Epic\\EpicGamesLauncher"));
}

}
