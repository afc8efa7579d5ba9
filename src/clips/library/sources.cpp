/*
 * Knows the folders where programs leave clips, and walks through one of them to collect its
 * videos and images. clip_sources puts the built-in folders first, then Steam's accounts, then the
 * folders the person added. For each source find_clips runs a Walk, which carries the game's name
 * down from folder to folder and fills a row per file. How the name is found depends on the
 * source's naming.
 */
#include "clips/library/sources.h"

#include "base/folder.h"
#include "base/text.h"
#include "clips/library/clip_files.h"
#include "library/library.h"
#include "platform/folders.h"

namespace pexlo {

namespace {

using enum ClipSource::Naming;

// The source's own folder is depth 0.
constexpr int deepest = 4;
constexpr std::size_t most_files = 30'000;

class Walk {
public:
    Walk(const ClipSource& source, const SteamNames& steam_names) : source_(source), steam_names_(steam_names)
    {}

    void enter(const Path& folder, int depth, const std::string& game)
    {
        // Ends in a separator, so a file's path is made by appending its name. Ids are digests of
        // this text, so it must be spelled as the path is elsewhere, or the same file would get
        // two ids.
        auto prefix = (folder / "").string();
        for (auto& entry : folder_entries(folder)) {
            // The folders further up meet the same test at their next entry, so the whole walk
            // ends here.
            if (found.size() == most_files)
                return;
            if (entry.kind == FolderEntry::Kind::File)
                take(prefix, std::move(entry), game);
            else if (entry.kind == FolderEntry::Kind::Folder && depth < deepest &&
                     !equal_ignoring_ascii_case(entry.name, "thumbnails"))
                enter(folder / entry.name, depth + 1, game_inside(entry.name, game));
        }
    }

    std::vector<FoundClip> found;

private:
    void take(const std::string& folder, FolderEntry file, const std::string& game)
    {
        bool is_video = is_video_file(file.name);
        if (!is_video && !is_image_file(file.name))
            return;
        auto& [path, row] = found.emplace_back(folder + file.name);
        row.id = clip_id(path);
        row.kind = is_video ? "video" : "image";
        // Here the folders do not matter, only the file's own name.
        row.game = source_.naming == FileName ? game_from_capture_name(file.name) : game;
        row.source = source_.id;
        row.takenAt = file.modified;
        row.size = file.size;
        row.playable = page_can_show(file.name);
        // Comes last, since the steps above still read the name.
        row.name = std::move(file.name);
    }

    // In "Videos/Drumlin/Best", FirstFolder passes over the general "Videos", settles on "Drumlin"
    // and keeps it. ParentFolder asks each folder anew and ends with "Best"; a general name there
    // makes the game empty again. For SteamApp the first folder is the app id, and those below
    // inherit its game.
    std::string game_inside(const std::string& folder_name, const std::string& game_outside) const
    {
        if (source_.naming == ParentFolder || (source_.naming == FirstFolder && game_outside.empty()))
            return game_from_folder_name(folder_name);
        if (source_.naming != SteamApp || !game_outside.empty())
            return game_outside;
        auto known = steam_names_.find(folder_name);
        return known != steam_names_.end() ? known->second : "Steam game " + folder_name;
    }

    // Both are only referred to, so they must outlive the walk.
    const ClipSource& source_;
    const SteamNames& steam_names_;
};

}

std::vector<ClipSource> clip_sources(const Platform& system, const Path& own_folder,
                                     const std::vector<std::string>& custom)
{
    auto videos = system.folders->videos();
    // The order decides who lists a file that two sources hold. Added folders come last, so a
    // built-in source inside one keeps its own label and naming.
    std::vector<ClipSource> sources{
        {"pexlo", "Pexlo", own_folder, FirstFolder},
        {"windows", "Windows screenshots", system.folders->screenshots(), Nothing},
        {"xbox", "Xbox Game Bar", videos / "Captures", FileName},
        {"nvidia", "NVIDIA", videos / "NVIDIA", FirstFolder},
        {"medal", "Medal", videos / "Medal", FirstFolder},
        {"amd", "AMD Radeon", videos / "Radeon ReLive", FirstFolder},
    };
    // All accounts share one id, so they are enabled and disabled together. They must stay next to
    // each other, as ClipLibrary::folders compares only with the source before.
    for (const auto& steam : steam_folders(system))
        for (const auto& account : folder_entries(steam / "userdata")) {
            auto folder = steam / "userdata" / account.name / "760" / "remote";
            if (std::error_code error; std::filesystem::is_directory(folder, error))
                sources.push_back({"steam", "Steam", folder, SteamApp});
        }
    for (std::size_t i = 0; i < custom.size(); ++i) {
        // Empty for a path that ends in a separator; the third added folder is then called "Folder
        // 3".
        auto name = Path(custom[i]).filename().string();
        sources.push_back({custom_source_id(custom[i]),
                           name.empty() ? "Folder " + std::to_string(i + 1) : name, custom[i], ParentFolder,
                           true});
    }
    return sources;
}

// Made from the path alone, so a folder that is added again gets the same id and is still disabled
// if it was before.
std::string custom_source_id(std::string_view folder)
{
    return "custom-" + clip_id(folder);
}

std::vector<FoundClip> find_clips(const ClipSource& source, const SteamNames& steam_names)
{
    Walk walk(source, steam_names);
    walk.enter(source.folder, 0, "");
    // A member is not moved by itself on return; without this the whole list would be copied.
    return std::move(walk.found);
}

}
