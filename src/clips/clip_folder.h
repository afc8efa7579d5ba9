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

// The first name that was free, taken by an empty file so that nobody else chooses it. Unless it is kept,
// the file is removed again with whatever was written to it.
class ReservedFile {
public:
    // The name is the stem, cut where the whole would be too long, and the ending for the first, second, …
    // try. Missing folders are made.
    static Result<ReservedFile> reserve(const Path& folder, std::string_view stem,
                                        const std::function<std::string(int attempt)>& ending);

    ReservedFile(ReservedFile&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    ~ReservedFile();

    const Path& path() const { return path_; }
    Path keep() { return std::exchange(path_, {}); }

private:
    explicit ReservedFile(Path path) : path_(std::move(path)) {}

    Path path_;
};

bool make_folder(const Path& folder); // with those above it; true when it is there afterwards
// For what nobody needs any more: when it cannot be removed, it stays.
void discard(const Path& file_or_folder);

}
