// A game's folder holds the files of a build and, among them, the player's own. Nothing here follows a link,
// and nothing deletes a file that no build brought.
#pragma once

#include <set>

#include "base/files.h"
#include "records/shop.h"

namespace pexlo {

// The folder, and what lies beside it during an installation. No app's id begins with a full stop.
struct GameFolder {
    Path path;

    Path pieces() const { return beside(".pieces"); } // downloaded, and kept for the next try
    Path staged() const { return beside(".new"); }
    Path previous() const { return beside(".old"); }

private:
    Path beside(const char* ending) const
    {
        return path.parent_path() / ("." + path.filename().string() + ending);
    }
};

// The size of a plain file of the folder; none where a link is on the way to it.
std::optional<std::uint64_t> size_of_own_file(const Path& folder, std::string_view path);

// Moves what is not part of the build from the previous folder into the new one, where there is room for it.
void carry_over(const GameFolder& folder, const BuildManifest& build);

// Deletes the previous folder if it holds nothing but these files; else it becomes "NAME (old files)".
void retire_previous(const GameFolder& folder, const std::set<std::string>& files_of_its_build);

// The build's files, then the folders that are empty. Gives the bytes freed.
Result<std::uint64_t> remove_game_files(const Path& folder, const BuildManifest& build);

}
