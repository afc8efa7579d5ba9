/*
 * Lists, trims and fills the folders of clips. A NewFile reserves a name ending in ".part" and
 * leaves a note of its path elsewhere; keep then moves it to a free final name, while the
 * destructor removes whatever was not kept. After a forced end no destructor has run, so
 * discard_unfinished goes by the notes instead.
 */
#include "clips/clip_folder.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/text.h"
#include "clips/library/clip_files.h"

namespace pexlo {

namespace {

constexpr std::string_view sidecar_ending = ".pexlo.json", unfinished_ending = ".part";
// 255 less the 11 bytes of the sidecar's ending leaves 244, so a clip's sidecar, and its shorter
// ".part" name, still fit.
constexpr std::size_t longest_name = 255 - sidecar_ending.size(); // bytes

}

std::vector<FolderEntry> clip_folder_files(const Path& folder)
{
    auto files = folder_entries(folder);
    std::erase_if(files, [](const auto& entry) { return entry.kind != FolderEntry::Kind::File; });
    return files;
}

// With files of 4, 3 and 2 bytes, oldest first, and a limit of 5, only the first goes: 9 - 4 = 5
// is no longer above the limit. A file that cannot be removed still counts, and the next one is
// tried.
void prune_folder_to_size(const Path& folder, std::uint64_t limit)
{
    auto files = clip_folder_files(folder);
    std::ranges::sort(files, {}, &FolderEntry::modified);
    std::uint64_t total = 0;
    for (const auto& file : files)
        total += file.size;
    for (const auto& file : files)
        if (std::error_code error; total > limit && std::filesystem::remove(folder / file.name, error))
            total -= file.size;
}

Path sidecar_path(Path clip)
{
    return clip += sidecar_ending;
}

Result<NewFile> NewFile::begin(const Path& folder, std::string_view stem, Ending ending, const Path& notes)
{
    NewFile file(folder, utf8_lossy(stem), std::move(ending));
    // If no name can be taken, unfinished_ stays empty and the destructor has nothing to remove.
    file.unfinished_ = TRY(file.take_name(unfinished_ending));
    file.note_ = notes / clip_id(file.unfinished_.string());
    (void)create_file(file.note_, file.unfinished_.string());
    return file;
}

void NewFile::discard_unfinished(const Path& notes)
{
    for (const auto& note : clip_folder_files(notes)) {
        // A note may itself be cut short, and then names something else.
        Path file = read_file(notes / note.name, 1 << 16).value_or("");
        if (std::error_code ignored; file.extension() == unfinished_ending)
            std::filesystem::remove(file, ignored);
    }
    discard(notes);
}

NewFile::~NewFile()
{
    // Empty after keep, after a move, or when begin failed; the file then is not this object's to
    // delete.
    if (unfinished_.empty())
        return;
    discard(unfinished_);
    discard_note();
}

Result<Path> NewFile::keep()
{
    auto path = TRY(take_name(""));
    std::error_code error;
    // Replaces the empty file that take_name put there. If that fails, the empty file is removed,
    // and the destructor still sees to the unfinished one.
    std::filesystem::rename(unfinished_, path, error);
    if (error) {
        discard(path);
        return said(error.message());
    }
    unfinished_.clear();
    discard_note();
    return path;
}

void NewFile::discard_note()
{
    std::error_code ignored;
    std::filesystem::remove(note_, ignored);
    std::filesystem::remove(note_.parent_path(), ignored); // unless there are others
}

// By an empty file, so that nobody else chooses it.
Result<Path> NewFile::take_name(std::string_view added) const
{
    auto stem = stem_;
    for (int attempt = 1;; ++attempt) {
        auto end = ending_(attempt);
        // Cuts whole characters, never bytes, so the name remains valid UTF-8. Later attempts go
        // on from the shortened stem.
        while (stem.size() + end.size() > longest_name)
            stem.resize(first_chars(stem, count_chars(stem) - 1).size());
        auto path = folder_ / fmt::format("{}{}{}", stem, end, added);
        if (TRY(create_file(path, "")))
            return path;
    }
}

bool make_folder(const Path& folder)
{
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    // Goes by the error, because create_directories also returns false for a folder that was there
    // before.
    return !error;
}

void discard(const Path& file_or_folder)
{
    std::error_code ignored;
    std::filesystem::remove_all(file_or_folder, ignored);
}

}
