// Every clip and screenshot of this PC, whichever program made it, and what the person decided about them.
#pragma once

#include <functional>
#include <unordered_map>

#include "clips/library/played_with.h"
#include "clips/library/sources.h"

namespace pexlo {

class ClipLibrary {
public:
    ClipLibrary(Platform system, const Path& data_folder);

    // The newest first. From then on these are the clips that can be found.
    std::vector<ClipRow> list(const Path& own_folder, const SteamNames& steam_names);
    // The one way from an id to a file: rejected(404) for what is not listed, or is gone.
    Result<Path> find(const std::string& id);
    // Where the page loads it. A file that has taken another's place has an address of its own.
    Result<std::string> address(const std::string& id);
    // Makes a file findable that no list holds, or none yet; gives its id.
    std::string register_file(const Path& file);
    void forget(const std::string& id); // it was deleted

    std::vector<ClipFolder> folders(const Path& own_folder) const;
    Result<> add_folder(const Path& folder);
    void remove_folder(const std::string& source);
    void set_source_enabled(const std::string& source, bool enabled);
    void set_favorite(const std::string& id, bool on);

    PlayedWith played_with;

private:
    using PathsById = std::unordered_map<std::string, std::string>;

    void change_choices(const std::function<void(ClipChoices&)>& change);

    const Platform system_;
    const Path choices_file_;
    Guarded<ClipChoices> choices_;
    Guarded<PathsById> listed_, registered_;
    Guarded<std::unordered_map<std::string, std::string>> first_versions_; // of those whose address was given
};

}
