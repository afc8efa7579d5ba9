// The folders that clips and their copies are written to.
#pragma once

#include <functional>

#include "base/folder.h"

namespace pexlo {

// The files that lie directly in the folder. A link is none, whatever it leads to: deleting it frees nothing.
std::vector<FolderEntry> clip_folder_files(const Path& folder);

// Deletes the oldest files until the rest fit.
void prune_folder_to_size(const Path& folder, std::uint64_t limit);

// Where the moments that a game marked in a clip are noted.
Path sidecar_path(Path clip);

// A clip or picture in the making. It is written beside its place, where nobody takes it for a finished one,
// and goes with this object unless it is kept.
class NewFile {
public:
    // Its name is the stem, cut where the whole would be too long, and the ending for the first, second, …
    // try. Missing folders are made. While it is in the making, a note in another folder says where it lies.
    using Ending = std::function<std::string(int attempt)>;
    static Result<NewFile> begin(const Path& folder, std::string_view stem, Ending ending, const Path& notes);
    // What was in the making when the program was ended by force.
    static void discard_unfinished(const Path& notes);

    NewFile(NewFile&& other) noexcept
        : folder_(std::move(other.folder_))
        , stem_(std::move(other.stem_))
        , ending_(std::move(other.ending_))
        , unfinished_(std::exchange(other.unfinished_, {}))
        , note_(std::exchange(other.note_, {}))
    {}
    ~NewFile();

    const Path& path() const { return unfinished_; }
    Result<Path> keep(); // gives it the first name that is free

private:
    NewFile(Path folder, std::string stem, Ending ending)
        : folder_(std::move(folder)), stem_(std::move(stem)), ending_(std::move(ending))
    {}
    Result<Path> take_name(std::string_view added) const;
    void discard_note();

    Path folder_;
    std::string stem_;
    Ending ending_;
    Path unfinished_, note_;
};

bool make_folder(const Path& folder); // with those above it; true when it is there afterwards
// For what nobody needs any more: when it cannot be removed, it stays.
void discard(const Path& file_or_folder);

}
