// Files that the person picked in a dialog or dropped on a window. A page never sees where they lie: it gets
// a token for each, which the commands that send a file or set a picture take back.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/core.h"
#include "records/chat.h"

namespace pexlo {

class PickedFiles {
public:
    // Folders and what cannot be read are left out.
    std::vector<PickedFile> add(const std::vector<Path>& paths);
    std::optional<Path> path(std::string_view token) const;

private:
    Guarded<std::map<std::string, Path, std::less<>>> paths_;
};

// Makes `core.picked_files`. Files dropped on the main window and on chats are then offered to their pages.
void make_picked_files(Core& core);

// The system's dialog for files of any kind, beside the window thread. Pictures: see pictures.h.
std::vector<PickedFile> pick_files(Core& core);

}
