// Commands about the user's games as the service knows them.
#include <algorithm>

#include "api/requests.h"
#include "base/argument.h"
#include "base/text.h"
#include "base/time.h"
#include "library/commands.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr int shown_sessions = 8;

// The slug is encoded so that a "/" or "?" in it cannot turn the address into another one.
std::string game_path(std::string_view slug)
{
    return "/app/games/" + url_encode(slug);
}

Result<std::vector<GameCard>> library_pexlo(Core& core, std::optional<LibraryStatus> status)
{
    NamedTexts query;
    if (status)
        query.emplace_back("status", spelling(*status));
    return TRY(core.api->fetch<Items<GameCard>>({.unauthorized = Unauthorized::SignsOut,
                                                 .path = "/app/library",
                                                 .query = std::move(query)}))
        .items;
}

Result<std::vector<GameCard>> search_games(Core& core, std::string query)
{
    auto wanted = trim(query);
    // Such a query gives an empty list and no error, and the service is not asked.
    if (wanted.empty() || count_chars(wanted) > 100)
        return {};
    Request request{.unauthorized = Unauthorized::SignsOut,
                    .path = "/app/games/search",
                    .query = {{"q", std::string(wanted)}}};
    return TRY(core.api->fetch<Items<GameCard>>(std::move(request))).items;
}

Result<> set_status(Core& core, std::string slug, LibraryStatus status)
{
    TRY(check_arg_length(slug));
    // The service comes first: when it refuses, TRY leaves here, and the stored cards and the
    // event are not touched. A failure to patch the stored cards afterwards is ignored, and the
    // command still succeeds.
    TRY(core.api->send({.unauthorized = Unauthorized::SignsOut,
                        .method = "PUT",
                        .path = game_path(slug) + "/status",
                        .body = {{"status", spelling(status)}}}));
    (void)core.store->patch_cards_for_slug(slug, std::nullopt, status);
    // Comes after the patch, so that whoever reads the stored cards on this event finds the new
    // status.
    core.emit(events::library_changed);
    return {};
}

Result<> rate_game(Core& core, std::string slug, std::int32_t value)
{
    TRY(check_arg_length(slug));
    // 0 and 11 are turned away here, before anything is sent.
    if (value < 1 || value > 10)
        return rejected(400);
    TRY(core.api->send({.unauthorized = Unauthorized::SignsOut,
                        .method = "PUT",
                        .path = game_path(slug) + "/rating",
                        .body = {{"value", value}}}));
    (void)core.store->patch_cards_for_slug(slug, value, std::nullopt);
    core.emit(events::library_changed);
    return {};
}

// The same game may be here from several launchers.
std::vector<LocalGame> local_games(Store& store, const std::optional<std::string>& slug,
                                   const std::optional<std::string>& key)
{
    std::vector<LocalGame> games;
    if (slug)
        games = store.games_by_slug(*slug).value_or(std::vector<LocalGame>());
    // The slug may have brought this very game already. Added twice, it would double the minutes
    // and the sessions in game_detail.
    if (key && std::ranges::find(games, *key, &LocalGame::key) == games.end())
        if (auto game = store.game(*key).value_or(std::nullopt))
            games.push_back(*std::move(game));
    return games;
}

std::vector<SessionRow> newest_sessions(Store& store, const std::vector<LocalGame>& games)
{
    std::vector<SessionRow> sessions;
    // One game may hold all of the newest sessions, so each is asked for the full eight. Three
    // games give up to 24, which are sorted together and cut to eight again.
    for (const auto& game : games)
        for (auto& session :
             store.game_sessions(game.key, shown_sessions).value_or(std::vector<SessionRow>()))
            sessions.push_back(std::move(session));
    // Compares points in time, not texts. A start that does not read counts as 0 and so goes to
    // the end.
    std::ranges::stable_sort(sessions, std::greater(), [](const SessionRow& session) {
        return parse_rfc3339_secs(session.startedAt).value_or(0);
    });
    if (sessions.size() > shown_sessions)
        sessions.resize(shown_sessions);
    return sessions;
}

Result<GameDetail> game_detail(Core& core, std::optional<std::string> slug, std::optional<std::string> key)
{
    auto games = local_games(*core.store, slug, key);
    GameDetail detail;
    // Installed by one launcher is enough, while the minutes add up: 30 from one and 45 from
    // another are 75 here.
    for (const auto& game : games) {
        detail.installed |= game.installed;
        detail.minutesHere += game.minutes;
    }
    if (auto with_card = std::ranges::find_if(games, [](const auto& game) { return game.card.has_value(); });
        with_card != games.end())
        detail.card = with_card->card;
    // What is known here is filled in first, so that there is an answer when the service gives
    // none. The card's minutes go before those counted on this PC.
    detail.minutesOnPexlo =
        detail.card ? detail.card->minutes.value_or(detail.minutesHere) : detail.minutesHere;
    if (slug) {
        auto info = api_game_get(*core.api, *slug, Unauthorized::SignsOut);
        // What is known here is shown without the service too.
        if (!info && !detail.card)
            return std::unexpected(std::move(info).error());
        // The service's answer replaces the card and minutes taken from the store above. The title
        // is chosen after this, so it follows the service's card.
        if (info) {
            detail.card = std::move(info->card);
            detail.summary = std::move(info->summary);
            detail.ratingCount = info->ratingCount;
            detail.minutesOnPexlo = info->minutesOnPexlo;
            detail.friendRatings = std::move(info->friendRatings);
            detail.facts = std::move(info->facts);
        }
    }
    // Past this check there is a card or at least one game; games.front() below relies on that.
    if (!detail.card && games.empty())
        return rejected(404);

    detail.title = detail.card ? detail.card->title : games.front().name;
    if (!games.empty())
        detail.source = games.front().source;
    // Sessions come from the store alone, so a game known just to the service has none here.
    detail.sessions = newest_sessions(*core.store, games);
    return detail;
}

}

void add_service_commands(Commands& commands)
{
    commands.add("library_pexlo", library_pexlo);
    commands.add("search_games", search_games);
    commands.add("set_status", set_status);
    commands.add("rate_game", rate_game);
    commands.add("game_detail", game_detail);
}

}
