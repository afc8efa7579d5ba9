/*
 * Carries one game through installing, updating, repairing or removal, and clears away what
 * abandoned attempts left. An installation settles any interrupted swap, picks the folder, fetches
 * and checks the signed release, builds the new version in a staged folder beside the game and
 * only then swaps it in. The ledger is the state that these steps share: they work on copies of it
 * and write through ledger.change. A swap note ties the two folders to the ledger entry, and while
 * it stands the staged folder must not be deleted.
 */
#include "shop/installation.h"

#include <algorithm>

#include "base/folder.h"
#include "base/text.h"
#include "crypto/trusted_keys.h"
#include "library/library.h"
#include "platform/drives.h"
#include "platform/processes.h"
#include "shop/release.h"
#include "shop/requests.h"
#include "shop/staging.h"
#include "shop/swap.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

constexpr Milliseconds between_reports{200};
constexpr Hours pieces_are_kept{7 * 24};

// Counts the bytes of one stage and reports them, at most five times a second.
Staging::Advance progress_of(Core& core, std::string app, const char* stage, std::uint64_t total)
{
    struct Count {
        std::uint64_t done;
        Milliseconds reported;
    };
    // The count is shared because copies of the returned function must add to the same sum. It
    // starts with the present time, so the first report comes after more than 200 ms.
    auto count = std::make_shared<Guarded<Count>>(Count{0, core.clock->uptime()});
    return [&core, app, stage, total, count](std::uint64_t bytes) {
        auto now = core.clock->uptime();
        auto due = count->with([&](Count& so_far) -> std::optional<std::uint64_t> {
            so_far.done += bytes;
            if (now - so_far.reported <= between_reports)
                return std::nullopt;
            so_far.reported = now;
            return so_far.done;
        });
        // The event is sent outside the guard, so that another caller can go on counting
        // meanwhile. `bytes` is what was added since the last call, while `done` is the sum.
        if (due)
            core.emit(events::shop_progress,
                      ShopProgress{.app = app, .done = *due, .stage = stage, .total = total});
    };
}

// Asks the system itself: the tracker needs a moment to notice a game.
Result<> check_not_running(Core& core, const PcPath& folder)
{
    // Both sides are normalized before the prefix is compared. A process whose image path cannot
    // be had is passed over.
    auto inside = normalize_dir(core.library->as_named_now(folder));
    for (const auto& process : core.system.processes->list())
        if (auto path = core.system.processes->image_path(process.pid);
            path && normalize_dir(*path).starts_with(inside))
            return said("This game is running. Close it first.");
    return {};
}

// What a signed release says of older ones holds even if its build is refused.
Result<CheckedBuild> fetch_build(Core& core, ShopLedger& ledger, const std::string& app, std::stop_token stop)
{
    auto shop_key = TRY(crypto::shop_key());
    auto release = TRY(fetch_release(*core.api, app, stop));
    // An app that this PC has not seen yet has a floor of 0, which any release number meets.
    auto floor = ledger.state().floors[app];
    auto document = TRY(check_release(release, shop_key, app, floor, core.clock->unix_seconds()));
    // If this cannot be saved the installation ends here, before the build is looked at. Otherwise
    // a later run could accept a release older than this one.
    TRY(ledger.change([&](ShopState& state) {
        state.floors[app] = document.seq;
        state.revoked[app] = document.revoked;
    }));
    return check_build(release, document);
}

Result<Path> native_path(const Core& core, const PcPath& path)
{
    auto native = core.system.drives->to_native(path);
    if (!native)
        return disk_is_away();
    return *native;
}

Result<GameFolder> folder_of(const Core& core, const InstalledBuild& build)
{
    return GameFolder{TRY(folder_of(core.system, build))};
}

struct Destination {
    PcPath path;
    GameFolder folder;
};

Result<Destination> destination_of(Core& core, const ShopState& state, const std::string& app)
{
    auto installed = state.installed.find(app);
    bool is_new = installed == state.installed.end();
    // An installed game stays where it is, even if the folder for new games was changed since.
    // Only a new one goes to the present games folder, under its app id.
    auto path = is_new ? join(games_folder(core, state), app) : installed->second.path;
    // Two games in one folder would take each other's files for the player's own, and a swap would
    // move them all.
    for (const auto& [other, build] : state.installed)
        if (other != app && normalize_dir(build.path) == normalize_dir(path))
            return said("Another game is installed in this game's folder.");

    auto folder = is_new ? GameFolder{TRY(native_path(core, path))} : TRY(folder_of(core, installed->second));
    // The swap note holds this path as a string, so one that is not UTF-8 is turned down before
    // anything is downloaded.
    if (!is_utf8(folder.path.string()))
        return ledger_not_saved();
    return Destination{path, folder};
}

InstalledBuild describe(Core& core, const ShopState& state, const CheckedBuild& build, const PcPath& path,
                        std::stop_token stop)
{
    const auto& app = build.manifest.app;
    auto known = state.installed.find(app);
    // Starting from the known entry keeps what is not set below, such as the title and the cover
    // when the offers cannot be fetched. A new game is then called by its app id.
    auto entry = known != state.installed.end() ? known->second : InstalledBuild{.title = app, .slug = app};
    auto offers = fetch_offers(*core.api, stop).value_or(std::vector<Offer>());
    if (auto offer = std::ranges::find(offers, app, &Offer::app); offer != offers.end()) {
        entry.title = offer->title;
        entry.slug = offer->slug;
        entry.cover_url = offer->coverUrl;
    }
    entry.build = build.live.id;
    entry.version = build.live.version;
    entry.manifest_sha256 = build.live.manifestSha256;
    entry.size = build.live.size;
    entry.path = path;
    entry.exe = build.manifest.launch.exe;
    entry.args = build.manifest.launch.args;
    entry.workdir = build.manifest.launch.workdir;
    return entry;
}

Result<> stage_and_swap(Core& core, ShopLedger& ledger, const BuildManifest& manifest, SwapNote note,
                        bool repair, std::stop_token stop)
{
    const auto& app = manifest.app;
    auto key = TRY(fetch_piece_key(*core.api, app, stop));
    auto before = ledger.manifest(app); // also of a game that was removed, whose changed files stayed

    GameFolder folder{note.folder};
    Staging staging(core, folder, manifest, TRY(PieceOpener::with(key)), stop);
    // The order matters: check finds what is already there, which settles how much
    // download_missing has to fetch, and the files are assembled last. An error in any of them
    // returns with the game's folder not yet swapped.
    TRY(staging.check(before, progress_of(core, app, "checking", staging.build_size())));
    TRY(staging.download_missing(progress_of(core, app, "downloading", staging.download_size())));
    TRY(staging.assemble_verified_files(progress_of(core, app, "installing", staging.build_size())));

    FormerFiles former;
    // This has to happen before the swap, while the game's folder still holds the old build.
    if (before)
        former = sort_former_files(folder.path, *before, manifest);
    // With the changed set empty, carry_over no longer puts those files over the new ones. They
    // stay in the previous folder, and what is left there ends up as "NAME (old files)".
    if (repair)
        former.changed.clear(); // every file comes back, and what the player changed makes room
    else
        former.as_built.insert(staging.unchanged_files().begin(), staging.unchanged_files().end());
    note.previous_files.assign(former.as_built.begin(), former.as_built.end());
    note.changed_files.assign(former.changed.begin(), former.changed.end());
    note.build.holder = number_of(folder.path.parent_path());
    // Asked a second time, because the download may have taken long enough for the player to start
    // the game.
    TRY(check_not_running(core, note.build.path));
    return swap_in_build_folder(ledger, app, note);
}

}

Result<> install_game(Core& core, ShopLedger& ledger, const std::string& app, bool repair,
                      std::stop_token stop)
{
    // An interrupted swap may still alter the ledger, so it is settled before the state is read.
    TRY(finish_interrupted_swap(ledger, app));
    auto state = ledger.state();
    auto destination = TRY(destination_of(core, state, app));
    TRY(check_not_running(core, destination.path));
    auto build = TRY(fetch_build(core, ledger, app, stop));
    // The members are set in this order, so describe has read the build before its manifest text
    // is moved out. The parsed manifest remains for the staging below.
    SwapNote note{.folder = destination.folder.path.string(),
                  .build = describe(core, state, build, destination.path, stop),
                  .manifest = std::move(build.manifest_text)};

    std::error_code failed;
    // A staged folder from an earlier try is thrown away, but its downloaded pieces are kept and
    // can be used again.
    fs::remove_all(destination.folder.staged(), failed);
    // The result is held back instead of returned at once, so that the staged folder is cleared
    // after a failure too.
    auto installed = stage_and_swap(core, ledger, build.manifest, std::move(note), repair, stop);
    // While the note stands, a missing staged folder would mean that it had taken the game's place.
    if (!entry_at(swap_note_file(ledger, app)))
        fs::remove_all(destination.folder.staged(), failed);
    return installed;
}

Result<std::uint64_t> uninstall_game(Core& core, ShopLedger& ledger, const std::string& app)
{
    TRY(finish_interrupted_swap(ledger, app));
    auto state = ledger.state();
    if (!state.installed.contains(app))
        return said("That game is not installed.");
    // This refers to the local copy of the state, so it stays valid after the game is erased from
    // the ledger.
    const auto& build = state.installed[app];
    auto folder = TRY(folder_of(core, build));
    TRY(check_not_running(core, build.path));
    auto manifest = ledger.manifest(app);
    if (!manifest)
        return said("Pexlo no longer knows which files are this game's, so it removed nothing. Repair the "
                    "game, then remove it.");

    // If a file cannot be removed, this returns with the game still in the ledger, and the removal
    // can be tried again.
    auto freed = TRY(remove_game_files(folder.path, *manifest));
    std::error_code failed;
    fs::remove_all(folder.pieces(), failed);
    fs::remove_all(folder.staged(), failed);
    // Once the folder is gone, a link may remain at the recorded path. The call removes the link
    // itself, not what it points to, and fails on a folder with content.
    if (auto link = native_path(core, build.path); link && !entry_at(folder.path))
        fs::remove(*link, failed);
    // The entry goes before the manifest. The other way round, a failed save would leave a listed
    // game whose files nobody could name.
    TRY(ledger.change([&](ShopState& changed) { changed.installed.erase(app); }));
    if (!entry_at(folder.path)) // else the next installation has to know what the player changed
        fs::remove(ledger.manifest_file(app), failed);
    return freed;
}

Result<std::uint64_t> take_off_list(ShopLedger& ledger, const std::string& app)
{
    // The lock covers both the entry and the note, so that no swap runs between the two steps. The
    // manifest stays for a later installation.
    std::scoped_lock alone(ledger.swapping);
    TRY(ledger.change([&](ShopState& changed) { changed.installed.erase(app); }));
    std::error_code failed;
    fs::remove(swap_note_file(ledger, app), failed); // it would bring the game back with its disk
    return 0;
}

void tidy_games_folders(const Core& core, ShopLedger& ledger)
{
    auto state = ledger.state();
    auto oldest = core.clock->unix_millis() - Milliseconds(pieces_are_kept).count();
    auto tidy = [&](const std::string& app, const Result<GameFolder>& folder) {
        // A folder that cannot be reached is left for another time. With a note standing, the
        // staged folder may still be needed to finish the swap.
        if (!folder || entry_at(swap_note_file(ledger, app)))
            return;
        std::error_code failed;
        fs::remove_all(folder->staged(), failed);
        // The pieces go once their folder was last modified more than 168 hours ago, so a download
        // given up yesterday can still be resumed.
        if (auto pieces = entry_at(folder->pieces()); pieces && pieces->modified < oldest)
            fs::remove_all(folder->pieces(), failed);
    };
    // The loop runs over a copy, so the change to the ledger inside it does not disturb the
    // iteration.
    for (const auto& [app, build] : state.installed) {
        auto folder = folder_of(core, build);
        tidy(app, folder);
        // An earlier version of Pexlo did not note it.
        if (folder && build.holder == 0 && entry_at(folder->path))
            (void)ledger.change([&](ShopState& changed) {
                changed.installed[app].holder = number_of(folder->path.parent_path());
            });
    }

    // A game that was given up before it was installed has no entry with a path, so its leftovers
    // are sought under each games folder known: the former ones, the present one and, by way of an
    // empty state, the default.
    auto places = state.former_folders;
    places.push_back(games_folder(core, state));
    places.push_back(games_folder(core, {}));
    for (const auto& [app, floor] : state.floors) // every app that was ever to be installed
        for (const auto& place : places)
            if (auto path = core.system.drives->to_native(join(place, app)))
                tidy(app, GameFolder{*path});
}

PcPath games_folder(const Core& core, const ShopState& state)
{
    if (state.folder)
        return *state.folder;
    return core.system.drives->to_windows(core.data_folder / "Games").value_or("");
}

}
