#include "connection/library_sync.h"

#include <algorithm>

#include "api/client.h"
#include "connection/connection.h"
#include "connection/kept_time.h"
#include "connection/session_reports.h"
#include "core/app_state.h"
#include "library/library.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::int64_t between_reports = 20 * 3600; // seconds
constexpr std::int64_t card_lasts = 3600, no_card_lasts = 1200;
constexpr int batch = 100, most_batches = 6;

// Those that the service takes whole libraries of.
constexpr GameSource reported[] = {GameSource::Steam, GameSource::Epic, GameSource::Gog, GameSource::Ubisoft,
                                   GameSource::Ea,    GameSource::Riot, GameSource::Xbox};

}

LibrarySync::LibrarySync(Core& core) : core_(core)
{
    core.library->games_added.listen([this] { core_.run([this] { look_up(); }); });
    core.library->games_scanned.listen([this] {
        // Many PCs only sleep, and see no other start for weeks.
        if (scanned_.exchange(true) && core_.api->has_token())
            core_.run([this] { report(); });
        core_.clock->ring(first_scan_);
    });
    // The old account takes the list of games with it; the next one gets it anew.
    core.signed_out.listen([this] {
        scanned_ = false;
        emptied_ = true;
    });
}

void LibrarySync::sync()
{
    core_.run([this] {
        if (emptied_.exchange(false))
            core_.library->rescan();
        report();
        look_up();
        core_.connection->sessions->send_soon();
    });
}

void LibrarySync::report()
{
    std::scoped_lock lock(reporting_);
    // Before the first scan there are no games, and a report of none would count for the next 20 hours.
    while (!scanned_)
        if (core_.clock->wait(Hours(1), first_scan_) == Clock::Woke::Stopping)
            return;
    auto last = kept_time(*core_.store, "library_reported_at");
    auto now = core_.clock->unix_seconds();
    if (last && *last <= now && now - *last <= between_reports) // the clock may have been ahead then
        return;

    auto games = core_.store->library_games();
    if (!games)
        return;
    bool was_heard = false, was_missed = false;
    for (auto source : reported) {
        LibraryReport report{.appVersion = core_.version, .source = std::string(spelling(source))};
        for (const auto& game : *games)
            if (game.source == source && game.installed)
                report.games.push_back(
                    {.displayName = game.name, .externalId = game.external_id, .installed = true});
        if (report.games.empty())
            continue;
        auto sent = core_.api->send(
            {.unauthorized = Unauthorized::SignsOut, .method = "POST", .path = "/library", .body = report});
        if (!sent && sent.error().kind() == Error::Kind::Unpaired)
            return;
        // What the service refuses now it would refuse after each scan.
        (sent || sent.error().kind() == Error::Kind::Rejected ? was_heard : was_missed) = true;
    }
    // Signing out empties the library: that there was nothing to report says nothing about the next account.
    if (was_heard && !was_missed && core_.api->has_token())
        keep_time(*core_.store, "library_reported_at", core_.clock->unix_seconds());
}

void LibrarySync::look_up()
{
    std::scoped_lock lock(looking_up_);
    bool news = false;
    auto account = core_.library->account(); // the cards hold its ratings
    for (int pass = 0; pass < most_batches && core_.api->has_token(); ++pass) {
        auto now = core_.clock->unix_seconds();
        auto games = core_.store->games_to_look_up(now - card_lasts, now - no_card_lasts, batch);
        if (!games || games->empty())
            break;
        auto results = look_up(*games);
        if (!results)
            break;
        for (const auto& [key, card] : *results) {
            auto keep = [&] { return core_.store->set_lookup(key, card, core_.clock->unix_seconds()); };
            news |= core_.library->write_for(account, keep).value_or(false);
        }
        if (results->size() < games->size())
            break;
    }
    if (news)
        core_.emit(events::library_changed);
}

Result<std::vector<LookupResult>> LibrarySync::look_up(const std::vector<LocalGame>& games)
{
    Items<LookupItem> asked;
    for (const auto& game : games)
        asked.items.push_back({game.external_id, game.key, game.name, std::string(spelling(game.source))});
    auto answer = core_.api->fetch<Items<LookupResult>>({.unauthorized = Unauthorized::SignsOut,
                                                         .method = "POST",
                                                         .path = "/app/games/lookup",
                                                         .body = asked});
    if (answer) {
        // What the answer leaves out is unknown to the service. Asked for again at once, it would be asked
        // for without end.
        for (const auto& game : games)
            if (std::ranges::find(answer->items, game.key, &LookupResult::key) == answer->items.end())
                answer->items.push_back({game.key, std::nullopt});
        return std::move(answer->items);
    }
    if (answer.error().status() == 404 || answer.error().status() == 405)
        return look_up_singly(games); // This service does not take whole lists.
    return std::unexpected(answer.error());
}

Result<std::vector<LookupResult>> LibrarySync::look_up_singly(const std::vector<LocalGame>& games)
{
    std::vector<LookupResult> results;
    for (const auto& game : games) {
        auto card = look_up_game(core_, game);
        // Also when it has had enough of questions: what it said until then counts.
        if (!card && card.error().kind() == Error::Kind::Offline && !results.empty())
            return results;
        results.push_back({game.key, TRY(std::move(card))});
    }
    return results;
}

Result<std::optional<GameCard>> look_up_game(Core& core, const LocalGame& game)
{
    auto facts = core.api->fetch<GameFacts>(
        {.unauthorized = Unauthorized::SignsOut,
         .path = "/game",
         .query = {{"source", std::string(spelling(game.source))}, {"externalId", game.external_id}}});
    if (!facts && facts.error().kind() != Error::Kind::Rejected)
        return std::unexpected(facts.error());
    if (!facts || !facts->known || !facts->slug)
        return std::nullopt;
    return GameCard{.slug = *facts->slug,
                    .title = facts->title.value_or(game.name),
                    .coverUrl = facts->coverUrl,
                    .releaseYear = facts->releaseYear,
                    .index = facts->index,
                    .yourRating = facts->yourRating,
                    .status = facts->status};
}

}
