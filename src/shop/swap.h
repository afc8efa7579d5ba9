// Putting a staged build in the place of a game's folder. A note is written first, and every step after it
// may be taken twice: whoever finds the note after a crash goes through them again.
#pragma once

#include "shop/game_folder.h"
#include "shop/ledger.h"

namespace pexlo {

struct SwapNote {
    std::string folder; // the system's own path
    InstalledBuild build;
    std::string manifest;
    // Of the build that the folder holds: what it brought, and what the player changed.
    std::vector<std::string> previous_files, changed_files;
    RECORD(SwapNote, folder, build, manifest, previous_files, DEFAULTED(changed_files))
};

Path swap_note_file(const ShopLedger& ledger, const std::string& app);

// After a failure the old build stands, or the note does.
Result<> swap_in_build_folder(ShopLedger& ledger, const std::string& app, const SwapNote& note);

// Succeeds at once where there is no note.
Result<> finish_interrupted_swap(ShopLedger& ledger, const std::string& app);
void finish_interrupted_swaps(ShopLedger& ledger);

}
