/*
 * Carries out what the page asks of the shop: listing, claiming, installing, stopping, removing
 * and starting games. make_shop creates the shared Shop and first settles swaps that were cut off;
 * add_shop_commands binds the commands. An installation is booked in `work` under its lock, then
 * runs as a task that holds `in_games_folders`, and reports its end with the shop_finished event.
 * The ledger is the lasting record, while offers, link and work live in memory.
 */
#include "shop/shop.h"

#include <algorithm>

#include "base/text.h"
#include "library/library.h"
#include "platform/dialogs.h"
#include "platform/drives.h"
#include "shop/installation.h"
#include "shop/requests.h"
#include "shop/swap.h"
#include "windows/windows.h"

namespace pexlo {

class Shop {
public:
    explicit Shop(const Path& data_folder) : ledger(data_folder) {}

    struct Work {
        std::optional<std::string> installing;
        std::stop_source stop; // of that installation
        std::set<std::string> removing;
    };

    ShopLedger ledger;
    std::mutex in_games_folders; // held by an installation
    Guarded<Work> work;
    Guarded<std::vector<Offer>> offers;       // as the service last told them
    Guarded<std::optional<std::string>> link; // an app that a link named, until the page takes it
};

namespace {

Result<> check_app(std::string_view app)
{
    if (!is_shop_app_id(app))
        return rejected(400);
    return {};
}

// The caller hands in `work` while holding its lock, so nothing can change between this check and
// the entry that follows it.
Result<> check_left_alone(const Shop::Work& work, const std::string& app)
{
    if (work.installing == app)
        return said("This game is being installed. Let it finish first.");
    if (work.removing.contains(app))
        return said("This game is being removed. Let it finish first.");
    return {};
}

// The installed version stands both as the offered and as the installed one, so a game without an
// offer shows no newer version.
OfferRow installed_offer_row(const std::string& app, const InstalledBuild& build)
{
    return {{app, build.slug, build.title, build.cover_url, build.version, build.size, "FREE", true},
            build.version};
}

std::vector<Offer> offers_being_installed(Shop& shop)
{
    auto app = shop.work.lock()->installing;
    auto offers = shop.offers.copy();
    // With no installation running `app` is empty and equals no offer's app, so the list comes
    // back empty.
    std::erase_if(offers, [&](const Offer& offer) { return offer.app != app; });
    return offers;
}

Result<std::vector<OfferRow>> shop_rows(Core& core)
{
    auto offers = fetch_offers(*core.api);
    if (offers)
        core.shop->offers.set(*offers);
    else if (auto known = offers_being_installed(*core.shop); !known.empty())
        offers = std::move(known); // it can be stopped without the service too
    auto installed = core.shop->ledger.state().installed;
    // The service's error is returned when there is nothing to show; with an installed game the
    // list is built from the ledger.
    if (!offers && installed.empty())
        return std::unexpected(offers.error());

    std::vector<OfferRow> rows;
    for (auto& offer : std::move(offers).value_or(std::vector<Offer>())) {
        // extract takes the game out of `installed`, so that the second loop adds just those
        // without an offer: offers fern and moss with moss and oak installed give fern, moss, oak.
        // It comes before the move, which takes offer.app away.
        auto build = installed.extract(offer.app);
        rows.push_back({std::move(offer), build ? std::optional(build.mapped().version) : std::nullopt});
    }
    for (const auto& [app, build] : installed)
        rows.push_back(installed_offer_row(app, build));
    return rows;
}

Result<> shop_claim(Core& core, std::string app)
{
    TRY(check_app(app));
    TRY(claim_game(*core.api, app));
    return {};
}

void shop_install_task(Core& core, const std::string& app, bool repair, std::stop_token stop)
{
    std::scoped_lock alone(core.shop->in_games_folders);
    core.library->set_being_installed(app);
    auto installed = install_game(core, core.shop->ledger, app, repair, stop);
    // A stop may surface as whatever error the work broke off with, so it gets one sentence. An
    // installation that finished in spite of the stop still counts as a success.
    if (!installed && stop.stop_requested())
        installed = said("The installation was stopped.");
    core.library->set_being_installed("");
    if (installed)
        core.library->rescan();
    // Cleared before the event goes out: a page that answers it with the next installation would
    // otherwise be refused.
    core.shop->work.lock()->installing.reset();
    core.emit(events::shop_finished,
              ShopFinished{.app = app,
                           .error = installed ? std::nullopt : std::optional(installed.error().text())});
}

Result<> shop_install(Core& core, std::string app, std::optional<bool> repair)
{
    TRY(check_app(app));
    std::stop_source stop;
    {
        auto work = core.shop->work.lock();
        // Check and booking share one lock, so two requests at the same moment cannot both pass.
        TRY(check_left_alone(*work, app));
        if (work->installing)
            return said("Another game is being installed. Let it finish first.");
        work->installing = app;
        // Copies of a stop_source share one state, so a request made through this one reaches the
        // task's token.
        work->stop = stop;
    }
    core.run([&core, app, repair = repair.value_or(false), token = stop.get_token()] {
        shop_install_task(core, app, repair, token);
    });
    return {};
}

std::optional<std::string> shop_installing(Core& core)
{
    return core.shop->work.lock()->installing;
}

void shop_stop(Core& core)
{
    // Copied out first, since request_stop runs the stop callbacks on this thread and they should
    // not run under the lock. The next installation brings its own source, so a request while idle
    // does not touch it.
    auto stop = core.shop->work.lock()->stop;
    stop.request_stop();
}

// `without_disk`: the game only leaves the list. Its files were said to stay, and the disk may just have come
// back.
Result<std::uint64_t> shop_uninstall(Core& core, std::string app, std::optional<bool> without_disk)
{
    TRY(check_app(app));
    {
        auto work = core.shop->work.lock();
        TRY(check_left_alone(*work, app));
        // The mark stands in for the lock while files are deleted, and it comes off whether or not
        // that succeeds. Another game may be installed meanwhile.
        work->removing.insert(app);
    }
    auto freed = without_disk.value_or(false) ? take_off_list(core.shop->ledger, app)
                                              : uninstall_game(core, core.shop->ledger, app);
    core.shop->work.lock()->removing.erase(app);
    if (freed)
        core.library->rescan();
    return freed;
}

Result<> shop_play(Core& core, std::string app)
{
    return launch_game(core, std::string(shop_game_prefix) + app);
}

std::string shop_folder(Core& core)
{
    return utf8_lossy(games_folder(core, core.shop->ledger.state()));
}

Result<std::optional<std::string>> shop_pick_folder(Core& core, const WindowPtr&)
{
    auto picked = core.system.dialogs->pick_folder("Where to install games");
    if (!picked)
        return std::nullopt;
    auto folder = core.system.drives->to_windows(*picked);
    if (!folder || !is_utf8(*folder) || !is_utf8(picked->string()))
        return said("Pexlo cannot keep games in a folder of that name. Choose another one.");
    // The folder used so far stays on record when the new one differs. A first choice adds
    // nothing, nor does choosing the same folder again.
    TRY(core.shop->ledger.change([&](ShopState& state) {
        if (state.folder && state.folder != folder)
            state.former_folders.push_back(*state.folder);
        state.folder = folder;
    }));
    return folder;
}

std::optional<std::string> shop_take_link(Core& core)
{
    // Read and emptied in one step, so a link is handed out once.
    return core.shop->link.exchange(std::nullopt);
}

}

bool open_install_link(Core& core, std::string_view app)
{
    if (!is_shop_app_id(app))
        return false;
    // Stored before the window is told, so the page finds it when it asks.
    core.shop->link.set(std::string(app));
    core.windows->tell_main(events::shop_open, ShopLink{std::string(app)});
    return true;
}

void make_shop(Core& core)
{
    core.shop = std::make_shared<Shop>(core.data_folder);
    // Before there is a window or a scan: nobody sees or starts a game that is between two builds.
    finish_interrupted_swaps(core.shop->ledger);
    // Its disk may have come back since.
    core.library->build_wanted.listen(
        [&core](const std::string& app) { (void)finish_interrupted_swap(core.shop->ledger, app); });
    // This may take its time in a task, while the swaps above must be over before make_shop
    // returns. The lock keeps an installation waiting until the tidying is done.
    core.run([&core] {
        std::scoped_lock alone(core.shop->in_games_folders);
        tidy_games_folders(core, core.shop->ledger);
    });
    core.signed_out.listen([&core] { shop_stop(core); });
    core.ending.listen([&core] { shop_stop(core); });
}

void add_shop_commands(Commands& commands)
{
    commands.add("shop_rows", shop_rows);
    commands.add("shop_claim", shop_claim);
    commands.add("shop_install", shop_install);
    commands.add("shop_installing", shop_installing);
    commands.add("shop_stop", shop_stop);
    commands.add("shop_uninstall", shop_uninstall);
    commands.add("shop_play", shop_play);
    commands.add("shop_folder", shop_folder);
    commands.add("shop_pick_folder", shop_pick_folder);
    commands.add("shop_take_link", shop_take_link);
}

}
