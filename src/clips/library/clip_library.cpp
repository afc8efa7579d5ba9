/*
 * Gathers the clips of all enabled sources into one list, and turns the ids given out there back
 * into files. Each listing replaces the table in which find looks, so an id leads to a file only
 * once it was listed or registered, and address goes through find as well. Favorites, disabled
 * sources and added folders are kept in clips.json, and their setters all go through
 * change_choices. Each guarded member has its own lock.
 */
#include "clips/library/clip_library.h"

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include <fmt/format.h>

#include "base/folder.h"
#include "base/kept_record.h"
#include "base/text.h"
#include "clips/library/clip_files.h"

namespace pexlo {

namespace {

constexpr std::size_t most_folders = 30, most_registered = 64;

// Erasing first keeps a text from being in the list twice.
void set_member(std::vector<std::string>& list, const std::string& text, bool is_member)
{
    std::erase(list, text);
    if (is_member)
        list.push_back(text);
}

bool is_folder(const Path& path)
{
    std::error_code error;
    return std::filesystem::is_directory(path, error);
}

std::vector<ClipRow> newest_first(std::vector<ClipRow*> rows)
{
    // The times are compared crosswise and the names straight: later times come first, and equal
    // times go by name from A to Z.
    std::ranges::stable_sort(rows, [](const ClipRow* a, const ClipRow* b) {
        return std::tie(b->takenAt, a->name) < std::tie(a->takenAt, b->name);
    });
    std::vector<ClipRow> sorted;
    sorted.reserve(rows.size());
    for (auto* row : rows)
        sorted.push_back(std::move(*row));
    return sorted;
}

}

ClipLibrary::ClipLibrary(Platform system, const Path& data_folder)
    : played_with(data_folder / "played_with.json")
    , system_(std::move(system))
    , choices_file_(data_folder / "clips.json")
    , choices_(load_record<ClipChoices>(choices_file_))
{}

std::vector<ClipRow> ClipLibrary::list(const Path& own_folder, const SteamNames& steam_names)
{
    auto choices = choices_.copy();
    std::unordered_set favorites(choices.favorites.begin(), choices.favorites.end());
    // The rows below are pointers into these inner vectors. When the outer one grows it moves
    // them, which leaves their elements where they are, so the pointers hold until the end.
    std::vector<std::vector<FoundClip>> found;
    std::vector<ClipRow*> rows;
    PathsById listed;
    for (const auto& source : clip_sources(system_, own_folder, choices.custom)) {
        if (holds(choices.disabled, source.id))
            continue;
        auto& clips = found.emplace_back(find_clips(source, steam_names));
        listed.reserve(listed.size() + clips.size());
        // The first source to bring a path keeps it: a file below both NVIDIA's folder and an
        // added one is listed as NVIDIA's. The path is moved only if it was inserted.
        for (auto& [path, row] : clips)
            if (listed.try_emplace(row.id, std::move(path)).second) {
                row.favorite = favorites.contains(row.id);
                rows.push_back(&row);
            }
    }
    // Replaces the whole table, so ids from a source that has since been disabled no longer lead
    // anywhere, unless they were registered.
    listed_.set(std::move(listed));
    auto clips = newest_first(std::move(rows));
    played_with.name_people(clips);
    return clips;
}

Result<Path> ClipLibrary::find(const std::string& id)
{
    // Gives a copy, as the table may change once its lock is released.
    auto look_up = [&](const PathsById& paths) {
        auto found = paths.find(id);
        return found == paths.end() ? "" : found->second;
    };
    auto path = listed_.with(look_up);
    if (path.empty())
        path = registered_.with(look_up);
    // Looked at anew on each call, since the file may have been deleted or replaced after it was
    // listed.
    if (auto entry = entry_at(path); !entry || entry->kind != FolderEntry::Kind::File)
        return rejected(404);
    return Path(path);
}

Result<std::string> ClipLibrary::address(const std::string& id)
{
    // The page's engine keeps what it has played at an address, and cannot be told not to.
    auto file = entry_at(TRY(find(id))).value_or(FolderEntry{});
    auto version = fmt::format("?{}-{}", file.modified, file.size);
    // The version that was first asked for stays on record and gets the plain address. If the file
    // then changes its time or size, the versions differ and the new one is appended.
    bool is_first = first_versions_.lock()->try_emplace(id, version).first->second == version;
    return "http://pexlo-clip.localhost/" + id + (is_first ? "" : version);
}

std::string ClipLibrary::register_file(const Path& file)
{
    auto id = clip_id(file.string());
    auto registered = registered_.lock();
    // Keeps the table from growing without end. After clearing, earlier ids are found only if a
    // listing holds them.
    if (registered->size() > most_registered)
        registered->clear();
    (*registered)[id] = file.string();
    return id;
}

void ClipLibrary::forget(const std::string& id)
{
    listed_.lock()->erase(id);
    // Otherwise the favorites would go on holding the id of a deleted file.
    set_favorite(id, false);
}

std::vector<ClipFolder> ClipLibrary::folders(const Path& own_folder) const
{
    auto choices = choices_.copy();
    std::vector<ClipFolder> shown;
    for (const auto& source : clip_sources(system_, own_folder, choices.custom)) {
        bool exists = is_folder(source.folder);
        // A missing folder is shown only if the person added it, so that it can still be removed.
        // Steam has a source for each account, all in a row with the same id, and only the first
        // that exists is shown.
        if ((!exists && !source.custom) || (!shown.empty() && shown.back().id == source.id))
            continue;
        // From "userdata/7/760/remote" this leaves "userdata/7", the account's folder.
        auto path = source.id == "steam" ? source.folder.parent_path().parent_path() : source.folder;
        shown.push_back({source.id, source.label, path.string(), source.custom,
                         !holds(choices.disabled, source.id), exists});
    }
    return shown;
}

Result<> ClipLibrary::add_folder(const Path& folder)
{
    if (!is_folder(folder))
        return said("That is not a folder.");
    Result<> result;
    change_choices([&](ClipChoices& choices) {
        // Comes before the limit, so that adding a known folder again succeeds even when the list
        // is full.
        if (holds(choices.custom, folder.string()))
            return;
        if (choices.custom.size() >= most_folders)
            result = said("That is more folders than this module looks in.");
        else
            choices.custom.push_back(folder.string());
    });
    return result;
}

void ClipLibrary::remove_folder(const std::string& source)
{
    change_choices([&](ClipChoices& choices) {
        std::erase_if(choices.custom, [&](const auto& folder) { return custom_source_id(folder) == source; });
    });
}

void ClipLibrary::set_source_enabled(const std::string& source, bool enabled)
{
    change_choices([&](ClipChoices& choices) { set_member(choices.disabled, source, !enabled); });
}

void ClipLibrary::set_favorite(const std::string& id, bool on)
{
    change_choices([&](ClipChoices& choices) { set_member(choices.favorites, id, on); });
}

void ClipLibrary::change_choices(const std::function<void(ClipChoices&)>& change)
{
    // Held while writing, so that the file ends up as the last change left them.
    auto choices = choices_.lock();
    // Compared afterwards, so that a change without effect writes nothing.
    auto before = *choices;
    change(*choices);
    if (*choices != before)
        (void)save_record(choices_file_, *choices, JsonWriter::Layout::Indented);
}

}
