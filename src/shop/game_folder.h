// A game's folder holds the files of a build and, among them, the player's own. Nothing here follows a link,
// and nothing deletes a file that is not as a build brought it.
#pragma once

#include <functional>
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

// Reads all of it. `go_on` hears how far it has come, and may end the reading.
bool has_content(const Path& folder, const BuildFile& file, const std::function<bool(std::uint64_t)>& go_on);

// Whose file it is: what is as the build brought it is the build's, and whatever was changed is the player's.
// A file that was marked when it came need not be read for that.
bool is_as_built(const Path& folder, const BuildFile& file);
void mark_as_built(const Path& folder, const BuildFile& file);

// What an update finds of the build that it replaces. The changed ones keep their place in the new build.
struct FormerFiles {
    std::set<std::string> as_built, changed;
};
FormerFiles sort_former_files(const Path& folder, const BuildManifest& before, const BuildManifest& build);

// Moves the player's files from the previous folder into the new one, where there is room for them.
void carry_over(const GameFolder& folder, const BuildManifest& build, const FormerFiles& former);

// Deletes the files of its build. Where anything is left, the folder becomes "NAME (old files)".
void retire_previous(const GameFolder& folder, const std::set<std::string>& files_of_its_build);

// The build's files, then the folders that are empty. Gives the bytes freed.
Result<std::uint64_t> remove_game_files(const Path& folder, const BuildManifest& build);

bool begins_as_program(const Path& file); // or as a script

}
