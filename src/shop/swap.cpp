/*
 * Gives the staged build the name of the game's folder, with a note on disk from before the first
 * rename until the cleaning up is over. A fresh swap and one found after a crash both go through
 * take_place, which renames, records the build, then carries the player's files over and removes
 * what is left. Each rename depends on which folders exist, so a repeat goes on where the last run
 * stopped. If a step fails early, the folders are changed back and the note goes. The ledger's
 * swapping lock is held throughout.
 */
#include "shop/swap.h"

#include "base/file_replacement.h"
#include "base/folder.h"
#include "base/kept_record.h"
#include "base/log.h"
#include "library/library.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

// The overload with an error code does not throw, so moves can be chained in one condition.
bool moved(const Path& from, const Path& to)
{
    std::error_code failed;
    fs::rename(from, to, failed);
    return !failed;
}

Result<> exchange_folders(const GameFolder& folder)
{
    // With nothing staged, an earlier run has already made the exchange, and a repeat has to
    // succeed.
    if (!entry_at(folder.staged()))
        return {};
    // The old folder must leave the name before the new one can take it. A first installation has
    // none and skips that rename.
    if ((entry_at(folder.path) && !moved(folder.path, folder.previous())) ||
        !moved(folder.staged(), folder.path))
        return said("The system would not let Pexlo replace the game's files. If the game is running, "
                    "close it first.");
    return {};
}

// Only while none of the player's files has moved.
bool change_back(const GameFolder& folder)
{
    // Undone in reverse order, passing over what never moved: while staged() still exists, only
    // previous() goes back.
    return (entry_at(folder.staged()) || moved(folder.path, folder.staged())) &&
           (!entry_at(folder.previous()) || moved(folder.previous(), folder.path));
}

// The manifest is written before the state and takes its place after it: a full disk changes neither.
Result<> record_build(ShopLedger& ledger, const std::string& app, const SwapNote& note)
{
    FileReplacement manifest(ledger.manifest_file(app));
    TRY(manifest.append(note.manifest));
    TRY(ledger.change([&](ShopState& state) { state.installed[app] = note.build; }));
    return manifest.finish();
}

void carry_over(const SwapNote& note)
{
    // A manifest that cannot be read counts as an empty one.
    carry_over({note.folder}, from_json<BuildManifest>(note.manifest).value_or(BuildManifest()),
               {.as_built = {note.previous_files.begin(), note.previous_files.end()},
                .changed = {note.changed_files.begin(), note.changed_files.end()}});
}

// The player's files leave the previous folder before it is retired. The note goes last, so that a
// crash before then repeats the whole of it.
void clear_up(ShopLedger& ledger, const std::string& app, const SwapNote& note)
{
    GameFolder folder{note.folder};
    carry_over(note);
    retire_previous(folder, {note.previous_files.begin(), note.previous_files.end()});
    std::error_code failed;
    fs::remove_all(folder.pieces(), failed);
    fs::remove(swap_note_file(ledger, app), failed);
}

Result<> take_place(ShopLedger& ledger, const std::string& app, const SwapNote& note)
{
    GameFolder folder{note.folder};
    auto placed = exchange_folders(folder);
    if (placed)
        placed = record_build(ledger, app, note);

    // The note outlives a failure in two cases: the state already names the new build, or the
    // folders could not be changed back.
    if (placed) {
        clear_up(ledger, app, note);
    } else if (ledger.state().installed[app] == note.build && !entry_at(folder.staged())) {
        // The state names what stands there now, and the game may be started: it needs its saves.
        carry_over(note);
    } else if (std::error_code failed; change_back(folder)) {
        fs::remove(swap_note_file(ledger, app), failed);
    }
    return placed;
}

}

Path swap_note_file(const ShopLedger& ledger, const std::string& app)
{
    return ledger.folder() / (app + ".swap");
}

Result<> swap_in_build_folder(ShopLedger& ledger, const std::string& app, const SwapNote& note)
{
    std::scoped_lock alone(ledger.swapping);
    GameFolder folder{note.folder};
    retire_previous(folder, {}); // of a swap whose note was lost
    // A previous folder that is still there would block the first rename. The note has to be saved
    // before anything moves.
    if (entry_at(folder.previous()) || !save_record(swap_note_file(ledger, app), note))
        return ledger_not_saved();
    return take_place(ledger, app, note);
}

Result<> finish_interrupted_swap(ShopLedger& ledger, const std::string& app)
{
    auto file = swap_note_file(ledger, app);
    if (!entry_at(file))
        return {};
    std::scoped_lock alone(ledger.swapping);
    // The file was seen before the lock was held, so a swap that was just ending may have removed
    // it since.
    auto note = load_record<std::optional<SwapNote>>(file);
    if (!note)
        return {};
    // At every step one of the three is there.
    GameFolder folder{note->folder};
    bool has_build = entry_at(folder.staged()) || entry_at(folder.path);
    if (has_build)
        return take_place(ledger, app, *note);
    // All three folders are missing, too, when their disk is unplugged: then the note stays for a
    // later try.
    if (!entry_at(folder.previous()) && is_disk_away(folder.path, note->build.holder))
        return disk_is_away();
    clear_up(ledger, app, *note); // somebody deleted it
    return {};
}

void finish_interrupted_swaps(ShopLedger& ledger)
{
    // A swap that fails is logged and the next one still gets its turn. stem() takes off only the
    // last extension, so "a.b.swap" gives back "a.b".
    for (const auto& entry : folder_entries(ledger.folder()))
        if (Path name(entry.name); name.extension() == ".swap")
            if (auto finished = finish_interrupted_swap(ledger, name.stem().string()); !finished)
                log_warning("An installation was not finished: {}", finished.error().message());
}

}
