#include "shop/installation.h"

#include <algorithm>

#include "api/shop.h"
#include "base/folder.h"
#include "base/text.h"
#include "crypto/trusted_keys.h"
#include "library/library.h"
#include "platform/drives.h"
#include "platform/processes.h"
#include "shop/release.h"
#include "shop/staging.h"
#include "shop/swap.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

constexpr Milliseconds between_reports{200};

// Counts the bytes of one stage and reports them, at most five times a second.
Staging::Advance progress_of(Core& core, std::string app, const char* stage, std::uint64_t total)
{
    struct Count {
        std::uint64_t done;
        Milliseconds reported;
    };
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
        if (due)
            core.emit("shop:progress",
                      json{{"app", app}, {"stage", stage}, {"done", *due}, {"total", total}});
    };
}

// Asks the system itself: the tracker needs a moment to notice a game.
Result<> check_not_running(Core& core, const PcPath& folder)
{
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
    auto release = TRY(api_store_release(*core.api, app, stop));
    auto floor = ledger.state().floors[app];
    auto document = TRY(check_release(release, shop_key, app, floor, core.clock->unix_seconds()));
    TRY(ledger.change([&](ShopState& state) {
        state.floors[app] = document.seq;
        state.revoked[app] = document.revoked;
    }));
    return check_build(release, document);
}

struct Destination {
    PcPath path;
    GameFolder folder;
};

Result<Destination> destination_of(Core& core, const ShopState& state, const std::string& app)
{
    auto installed = state.installed.find(app);
    bool is_new = installed == state.installed.end();
    auto path = is_new ? join(games_folder(core, state), app) : installed->second.path;
    for (const auto& [other, build] : state.installed)
        if (other != app && normalize_dir(build.path) == normalize_dir(path))
            return said("Another game is installed in this game's folder.");

    auto native = core.system.drives->to_native(path);
    if (!native)
        return said("The disk for this game is not there.");
    // People move a game to another disk and leave a link: it is updated where it lies.
    std::error_code missing;
    if (auto real = fs::canonical(*native, missing); !is_new && !missing)
        native = real;
    if (!is_utf8(native->string()))
        return ledger_not_saved();
    return Destination{path, {*native}};
}

InstalledBuild describe(Core& core, const ShopState& state, const CheckedBuild& build, const PcPath& path,
                        std::stop_token stop)
{
    const auto& app = build.manifest.app;
    auto known = state.installed.find(app);
    auto entry = known != state.installed.end() ? known->second : InstalledBuild{.title = app, .slug = app};
    auto offers = api_store_games(*core.api, stop).value_or(std::vector<Offer>());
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
                        std::stop_token stop)
{
    const auto& app = manifest.app;
    auto key = TRY(api_store_key(*core.api, app, stop));
    auto installed = ledger.state().installed.contains(app) ? ledger.manifest(app) : std::nullopt;

    Staging staging({note.folder}, manifest, TRY(PieceOpener::with(key)), stop);
    TRY(staging.check(installed, progress_of(core, app, "checking", staging.build_size())));
    TRY(staging.download_missing(*core.api, progress_of(core, app, "downloading", staging.download_size())));
    TRY(staging.assemble_verified_files(progress_of(core, app, "installing", staging.build_size())));

    note.previous_files.assign(staging.unchanged_files().begin(), staging.unchanged_files().end());
    if (installed)
        for (const auto& file : installed->files)
            note.previous_files.push_back(file.path);
    TRY(check_not_running(core, note.build.path));
    return swap_in_build_folder(ledger, app, note);
}

}

Result<> install_game(Core& core, ShopLedger& ledger, const std::string& app, std::stop_token stop)
{
    TRY(finish_interrupted_swap(ledger, app));
    auto state = ledger.state();
    auto destination = TRY(destination_of(core, state, app));
    TRY(check_not_running(core, destination.path));
    auto build = TRY(fetch_build(core, ledger, app, stop));
    SwapNote note{.folder = destination.folder.path.string(),
                  .build = describe(core, state, build, destination.path, stop),
                  .manifest = std::move(build.manifest_text)};

    std::error_code failed;
    fs::remove_all(destination.folder.staged(), failed);
    auto installed = stage_and_swap(core, ledger, build.manifest, std::move(note), stop);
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
    const auto& path = state.installed[app].path;
    TRY(check_not_running(core, path));
    auto manifest = ledger.manifest(app);
    if (!manifest)
        return said("Pexlo no longer knows which files are this game's, so it removed nothing. Repair the "
                    "game, then remove it.");

    std::uint64_t freed = 0;
    std::error_code failed;
    if (auto native = core.system.drives->to_native(path)) {
        GameFolder folder{*native};
        freed = TRY(remove_game_files(folder.path, *manifest));
        fs::remove_all(folder.pieces(), failed);
        fs::remove_all(folder.staged(), failed);
    }
    TRY(ledger.change([&](ShopState& changed) { changed.installed.erase(app); }));
    fs::remove(ledger.manifest_file(app), failed);
    return freed;
}

PcPath games_folder(const Core& core, const ShopState& state)
{
    if (state.folder)
        return *state.folder;
    return core.system.drives->to_windows(core.data_folder / "Games").value_or("");
}

}
