/*
 * Runs the launchers' readers one after the other and joins their games into one list. An install
 * folder first has to pass the check for folders that hold all programs, then RealFolders finds
 * where it really lies, and last the game's key has to be new. RealFolders lives for one scan, so
 * what it remembers is never older than that.
 */
#include "library/launchers/scan.h"

#include <map>
#include <set>
#include <unordered_set>

#include "base/folder.h"
#include "base/text.h"
#include "library/containers.h"
#include "library/launchers/readers.h"
#include "library/launchers/steam.h"
#include "platform/drives.h"
#include "platform/folders.h"

namespace pexlo {

namespace {

// `real_folder` for thousands of folders, which lie in a few: the way to each of those is looked at once.
class RealFolders {
public:
    explicit RealFolders(const Drives& drives) : drives_(drives)
    {
        // A folder with the same name as a drive's root may be that root and have a shorter path
        // under its own letter. Such names are collected here, and find takes the long way for
        // them.
        for (char letter = 'A'; letter <= 'Z'; ++letter)
            if (auto root = drives.to_native(std::string{letter, ':'}))
                names_of_drives_.insert(root->filename());
    }

    std::optional<PcPath> find(const PcPath& folder)
    {
        auto name = file_name(folder), above = parent_folder(folder);
        // Only a path that its two parts rebuild exactly may take the short way.
        if (!is_plain(name) || join(above, name) != folder)
            return real_folder(drives_, folder);
        const auto& parent = parent_at(above);
        auto entry = parent ? entry_at(parent->native + '/' + std::string(name)) : std::nullopt;
        if (!entry || entry->kind != FolderEntry::Kind::Folder) // a link, or spelled in another case
            return real_folder(drives_, folder);
        // With C:\Epic leading to D:\Moved, C:\Epic\Game becomes D:\Moved\Game without a look at
        // the whole path.
        return join(parent->real, name);
    }

private:
    struct Parent {
        std::string native;
        PcPath real;
    };

    // Such a folder is called after its parent.
    bool is_plain(std::string_view name) const
    {
        // The leading dot also rules out "." and "..", which name no folder below the parent.
        return !name.empty() && !name.starts_with('.') && !name.contains('\0') && is_utf8(name) &&
               !names_of_drives_.contains(name);
    }

    const std::optional<Parent>& parent_at(std::string_view folder)
    {
        // A parent that is not there stays in the map as an empty value, so it is looked up only
        // once as well.
        auto [known, is_new] = parents_.try_emplace(PcPath(folder));
        if (is_new)
            if (auto real = real_folder(drives_, known->first))
                known->second = Parent{drives_.to_native(folder).value_or(""), *std::move(real)};
        return known->second;
    }

    const Drives& drives_;
    std::set<std::string, std::less<>> names_of_drives_; // of the folders that have a letter of their own
    std::map<PcPath, std::optional<Parent>> parents_;
};

}

std::optional<PcPath> real_folder(const Drives& drives, const PcPath& folder)
{
    auto native = is_utf8(folder) ? drives.to_native(folder) : std::nullopt;
    std::error_code error;
    if (!native || !std::filesystem::is_directory(*native, error))
        return std::nullopt;
    auto real = drives.to_windows(*native);
    // The spelling given is kept when both paths are the same to normalize_dir, or when there is
    // no Windows path to put in its place.
    return real && normalize_dir(*real) != normalize_dir(folder) ? real : folder;
}

std::vector<ScannedGame> scan_installed_games(const Platform& system)
{
    std::vector<ScannedGame> games;
    std::unordered_set<std::string> keys;
    RealFolders folders(*system.drives);
    auto home = system.drives->to_windows(system.folders->home()).value_or("");
    for (auto* scan : {scan_steam, scan_epic_manifests, scan_gog, scan_ubisoft, scan_ea, scan_riot,
                       scan_battlenet, scan_xbox})
        for (auto& game : scan(system)) {
            if (holds_all_programs(game.install_dir, home)) // else all of them would be this game
                continue;
            auto folder = folders.find(game.install_dir);
            // The key goes in last, so a game dropped for its folder or its text does not keep out
            // a later one with the same key.
            if (!folder || !is_utf8(game.external_id) || !is_utf8(game.name) ||
                !keys.insert(game.key()).second)
                continue;
            game.install_dir = std::move(*folder);
            games.push_back(std::move(game));
        }
    return games;
}

}
