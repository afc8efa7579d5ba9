// The store's operations on games.
#include <algorithm>
#include <unordered_set>

#include "base/text.h"
#include "store/store.h"

namespace pexlo {

namespace {

// In minutes, which makes 10,000 hours. It caps both what is set by hand and what an import works
// out.
constexpr std::int64_t most_earlier_minutes = 600'000;

constexpr std::size_t most_read_cards = 20'000;

// The brackets around the OR matter, for games_to_look_up appends further conditions with AND.
constexpr std::string_view in_library = "(installed = 1 OR minutes > 0 OR owned = 1) AND ignored = 0";

// Gives the text of its card.
std::optional<std::string> read_game_row(Row& row, LocalGame& game)
{
    std::string source, name;
    std::optional<std::string> card;
    // The variables are matched to columns by position alone, so their order must stay that of the
    // SELECT in visit_games.
    row.into(game.key, source, game.external_id, name, game.installed, game.minutes, game.last_played_at,
             game.prompt_state, card, game.looked_at, game.found_outside, game.earlier_minutes, game.art_url);
    game.source = stored_source(source);
    game.name = display_name_for(game.source, game.external_id, name);
    return card;
}

// A launcher may write "Foo™" or "Foo: Gold Edition" where others say "Foo". Any sign ends a word, for not
// every language has spaces; but "Don't" is one word.
bool begins_with_name(std::string_view longer, std::string_view name)
{
    // Collects the letters and digits of `longer` and, at each sign that ends a word, compares
    // them with `name` reduced the same way. For "Foo: Gold Edition" and "Foo", the colon comes
    // when "Foo" is collected, so it matches. "Football" has no sign after "Foo" and does not. In
    // "Don't Starve" the apostrophe ends no word, so "Don" does not match either.
    auto wanted = to_lower(keep_alphanumeric(name));
    std::string letters;
    for (std::size_t position = 0; position < longer.size();) {
        auto start = position;
        auto character = next_char(longer, position);
        auto kept = keep_alphanumeric(longer.substr(start, position - start));
        bool ends_word = kept.empty() && character != U'\'' && character != U'’';
        // Signs at the very start are passed over, and a name without letters or digits matches
        // nothing.
        if (ends_word && !letters.empty() && to_lower(letters) == wanted)
            return true;
        letters += kept;
    }
    // A name may end without a sign, so what was collected is compared once more.
    return !letters.empty() && to_lower(letters) == wanted;
}

std::string read_text(Row& row)
{
    std::string text;
    row.into(text);
    return text;
}

}

template <class... Values>
Result<> Store::visit_games(const GameVisit& visit, std::string_view condition, const Values&... values)
{
    // The condition becomes part of the SQL and must be the program's own text; what comes from
    // outside belongs in `values`, which fill ?1, ?2 and so on.
    auto sql =
        "SELECT key, source, external_id, name, installed, minutes, last_played_at, prompt_state, card, "
        "looked_at, found_outside, earlier_minutes, art_url FROM games WHERE " +
        std::string(condition);
    auto read = [&](Row& row) {
        LocalGame game;
        if (auto text = read_game_row(row, game))
            game.card = card_from(*std::move(text));
        visit(std::move(game));
    };
    // The lock lasts until the last row, so `visit` and card_from both run while the database is
    // held. A column of the wrong type is noticed only after its row was visited: when this
    // returns an error, the visitor may already have had some games, the faulty one among them.
    // find_games drops its list in that case.
    return database_.lock()->each(sql, read, values...);
}

template <class... Values>
Result<std::vector<LocalGame>> Store::find_games(std::string_view condition, const Values&... values)
{
    std::vector<LocalGame> games;
    TRY(visit_games([&](LocalGame&& game) { games.push_back(std::move(game)); }, condition, values...));
    return games;
}

std::optional<GameCard> Store::card_from(std::string text)
{
    // The cache is emptied as a whole when it has grown past the limit. Callers hold copies of
    // their cards, so nothing they have goes with it.
    if (read_cards_.size() > most_read_cards)
        read_cards_.clear();
    // A new text enters with no card and is parsed once. One that cannot be parsed stays as none
    // and is not tried again. The text itself is the key, so a changed card is simply another
    // entry and an old one is never given for it. After the move, the text is to be read from
    // known->first.
    auto [known, is_new] = read_cards_.try_emplace(std::move(text));
    if (is_new)
        if (auto card = from_json<GameCard>(known->first))
            known->second = *std::move(card);
    return known->second;
}

Result<> Store::visit_library(const GameVisit& visit)
{
    return visit_games(visit, in_library);
}

Result<std::vector<LocalGame>> Store::library_games()
{
    return find_games(in_library);
}

Result<std::optional<LocalGame>> Store::game(std::string_view key)
{
    // The key is the table's primary key, so there is one row at most.
    auto found = TRY(find_games("key = ?1", key));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

Result<std::vector<LocalGame>> Store::games_by_slug(std::string_view slug)
{
    return find_games("slug = ?1", slug);
}

Result<std::vector<LocalGame>> Store::games_to_look_up(std::int64_t card_before, std::int64_t no_card_before,
                                                       int limit)
{
    // With card_before 1000 and no_card_before 500, a game looked at 900 is due if it has a card
    // and not due if it has none. No order is set, so which games come first under the limit is
    // open. set_lookup then writes looked_at even when no card was found, which lets later calls
    // reach the others.
    auto due = std::string(in_library) +
               " AND (looked_at IS NULL OR (card IS NOT NULL AND looked_at < ?1) OR "
               "(card IS NULL AND looked_at < ?2)) LIMIT ?3";
    return find_games(due, card_before, no_card_before, limit);
}

Result<std::vector<std::string>> Store::ignored_keys()
{
    return database_.lock()->all("SELECT key FROM games WHERE ignored = 1", read_text);
}

Result<std::vector<IgnoredFolder>> Store::ignored_folders()
{
    auto read = [](Row row) {
        IgnoredFolder ignored;
        row.into(ignored.folder, ignored.of_launcher, ignored.program);
        return ignored;
    };
    // A folder of NULL fails the comparison with '' too, so rows without any folder are left out
    // along with the empty ones.
    return database_.lock()->all("SELECT install_dir, found_outside = 0, program FROM games "
                                 "WHERE ignored = 1 AND install_dir != ''",
                                 read);
}

Result<std::vector<PlayedGame>> Store::recent_games(int limit)
{
    auto read = [](Row& row) {
        PlayedGame game;
        row.into(game.key, game.name, game.source, game.minutes, game.lastPlayedAt, game.showPlaying);
        return game;
    };
    // A game found outside the launchers may never have been played, and then the time when it was
    // first seen places it. One added at 2000 and not yet played stands above one last played at
    // 1500. Equal times are ordered by name.
    return database_.lock()->all(
        "SELECT key, name, source, minutes, last_played_at, show_playing FROM games "
        "WHERE ignored = 0 AND (minutes > 0 OR found_outside = 1 OR last_played_at IS NOT NULL) "
        "ORDER BY COALESCE(last_played_at, first_seen_at) DESC, name COLLATE NOCASE LIMIT ?1",
        read, limit);
}

Result<std::vector<ScannedGame>> Store::outside_games()
{
    auto read = [](Row& row) {
        ScannedGame game;
        std::string source;
        std::optional<std::string> program;
        row.into(source, game.external_id, game.name, game.install_dir, program);
        game.source = stored_source(source);
        // add_outside_game keeps one program at most, so the list has one entry or none.
        if (program)
            game.exe_names.push_back(*std::move(program));
        return game;
    };
    // The folder is read into a variable that cannot hold NULL. A single row without one would
    // make the whole query fail, so the condition leaves such rows out.
    return database_.lock()->all("SELECT source, external_id, name, install_dir, program FROM games "
                                 "WHERE found_outside = 1 AND ignored = 0 AND install_dir IS NOT NULL",
                                 read);
}

Result<std::vector<std::pair<std::string, std::string>>> Store::epic_games_without_art()
{
    return database_.lock()->all(
        "SELECT key, external_id FROM games WHERE source = 'EPIC' AND art_url IS NULL AND ignored = 0",
        read_texts);
}

bool Store::show_playing(std::string_view key)
{
    auto shown = database_.lock()->value<bool>(
        "SELECT show_playing = 1 AND ignored = 0 FROM games WHERE key = ?1", key);
    // The first value_or answers a failed query, the second a key that has no row.
    return shown.value_or(true).value_or(true);
}

bool Store::shows_all_called(std::string_view name)
{
    // The plain comparison is needed for names without letters or digits, which begins_with_name
    // never matches.
    auto is_it = [&](const std::string& one) { return one == name || begins_with_name(one, name); };
    // A hidden game is matched in both directions: a hidden "Foo" also hides "Foo 2", and a hidden
    // "Foo: Gold Edition" also hides "Foo". A removed game is matched by is_it alone, so there
    // only the second holds.
    auto may_be_it = [&](const std::string& one) { return is_it(one) || begins_with_name(name, one); };
    auto database = database_.lock();
    auto hidden = database->all("SELECT name FROM games WHERE show_playing = 0 AND name != ''", read_text);
    auto removed = database->all("SELECT name FROM games WHERE ignored = 1 AND name != ''", read_text);
    // "Foo" that was removed says nothing of "Foo 2".
    return !(hidden && std::ranges::any_of(*hidden, may_be_it)) &&
           !(removed && std::ranges::any_of(*removed, is_it));
}

Result<> Store::replace_installed(const std::vector<ScannedGame>& games, std::int64_t now)
{
    // Most scans find what the last one found: only what changed is written.
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        // Starts from the games now marked as installed, strikes out each that the scan found, and
        // unmarks the rest. With A and B marked and a scan of B and C, C is inserted, B stays and
        // A is unmarked; an empty scan unmarks them all. Games found outside the launchers are not
        // in the set, nor manual ones unless their key begins with the shop's prefix, since a scan
        // that lacks them says nothing about them.
        auto were_installed =
            TRY(database->all("SELECT key FROM games WHERE installed = 1 AND found_outside = 0 "
                              "AND (source != 'MANUAL' OR instr(key, ?1) = 1)",
                              read_text, shop_game_prefix));
        std::unordered_set<std::string> gone(were_installed.begin(), were_installed.end());
        // For a known game only the name, folder and mark are renewed, and only if one of them
        // differs. IS NOT treats NULL as a value, so a folder that was missing counts as a
        // difference. `ignored` is not touched: a removed game that is still on the disk stays out
        // of the library.
        auto insert = TRY(database->prepare(
            "INSERT INTO games (key, source, external_id, name, install_dir, installed, first_seen_at) "
            "VALUES (?1, ?2, ?3, ?4, ?5, 1, ?6) "
            "ON CONFLICT(key) DO UPDATE SET name = excluded.name, install_dir = excluded.install_dir, "
            "installed = 1 "
            "WHERE name != excluded.name OR install_dir IS NOT excluded.install_dir OR installed = 0"));
        for (const auto& game : games) {
            auto key = game.key();
            gone.erase(key);
            TRY(insert.run(key, spelling(game.source), game.external_id, game.name, game.install_dir, now));
        }
        for (const auto& key : gone)
            TRY(database->run("UPDATE games SET installed = 0 WHERE key = ?1", key));
        return {};
    });
}

Result<> Store::add_owned(const std::vector<ScannedGame>& games, std::int64_t now)
{
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        // A known game merely gets the mark; its name and whether it is installed stay as they
        // are. Games missing from the list keep a mark that they had.
        auto insert = TRY(database->prepare(
            "INSERT INTO games (key, source, external_id, name, installed, first_seen_at, owned) "
            "VALUES (?1, ?2, ?3, ?4, 0, ?5, 1) ON CONFLICT(key) DO UPDATE SET owned = 1"));
        for (const auto& game : games)
            TRY(insert.run(game.key(), spelling(game.source), game.external_id, game.name, now));
        return {};
    });
}

Result<EpicImportCounts> Store::import_epic_owned(const std::vector<EpicOwnedGame>& games, std::int64_t now)
{
    auto database = database_.lock();
    return database->transaction([&]() -> Result<EpicImportCounts> {
        EpicImportCounts counts;
        for (const auto& game : games) {
            auto key = game_key(GameSource::Epic, game.id);
            TRY(database->run(
                "INSERT INTO games (key, source, external_id, name, installed, first_seen_at, owned) "
                "VALUES (?1, 'EPIC', ?2, ?3, 0, ?4, 1) ON CONFLICT(key) DO UPDATE SET owned = 1",
                key, game.id, game.title, now));
            // The insert leaves an ignored game ignored, so this is asked after it. Such a game is
            // not counted and gets neither picture nor hours.
            if (TRY(database->value<bool>("SELECT ignored FROM games WHERE key = ?1", key)).value_or(false))
                continue;
            ++counts.games;
            if (game.art_url)
                TRY(database->run("UPDATE games SET art_url = ?2 WHERE key = ?1", key, *game.art_url));
            if (!game.played_minutes)
                continue;
            // The minutes counted on this PC come off the imported number: 500 imported and 120
            // counted leave 380 earlier ones, while 100 imported and 120 counted leave 0 and not
            // -20. An imported 0 still counts as a game with hours. The result replaces whatever
            // set_earlier_minutes had stored.
            ++counts.with_hours;
            // What was counted here as well is not counted twice.
            TRY(database->run(
                "UPDATE games SET earlier_minutes = MIN(?3, MAX(0, ?2 - minutes)) WHERE key = ?1", key,
                *game.played_minutes, most_earlier_minutes));
        }
        return counts;
    });
}

Result<bool> Store::add_outside_game(const ScannedGame& game, std::int64_t now)
{
    auto program = game.exe_names.empty() ? std::nullopt : std::optional(game.exe_names.front());
    // An ignored game stays as it is.
    auto changed = TRY(database_.lock()->run("INSERT INTO games (key, source, external_id, name, "
                                             "install_dir, installed, first_seen_at, found_outside, "
                                             "program) VALUES (?1, ?2, ?3, ?4, ?5, 1, ?6, 1, ?7) "
                                             "ON CONFLICT(key) DO UPDATE SET install_dir = "
                                             "excluded.install_dir, installed = 1, found_outside = 1, "
                                             "program = excluded.program WHERE ignored = 0",
                                             game.key(), spelling(game.source), game.external_id, game.name,
                                             game.install_dir, now, program));
    // An update counts its row even when the values stay the same, so adding a game again still
    // gives true. Only an ignored one gives 0.
    return changed > 0;
}

Result<> Store::ignore_game(std::string_view key)
{
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        TRY(database->run("DELETE FROM sessions WHERE game_key = ?1 AND uploaded = 0", key));
        TRY(database->run("DELETE FROM open_sessions WHERE game_key = ?1", key));
        // The row stays as the memory of the decision; if it were deleted, the next scan would
        // insert the game as a new one. Sessions already uploaded stay as well.
        TRY(database->run("UPDATE games SET ignored = 1, installed = 0 WHERE key = ?1", key));
        return {};
    });
}

Result<> Store::set_prompt_state(std::string_view key, std::string_view state)
{
    TRY(database_.lock()->run("UPDATE games SET prompt_state = ?2 WHERE key = ?1", key, state));
    return {};
}

Result<bool> Store::set_show_playing(std::string_view key, bool on)
{
    // A row that already had this value is counted too, so 0 can only mean that the key is
    // unknown.
    return TRY(database_.lock()->run("UPDATE games SET show_playing = ?2 WHERE key = ?1", key, on)) > 0;
}

Result<> Store::set_earlier_minutes(std::string_view key, std::int64_t minutes)
{
    // Out of range is brought to the nearest end: -5 becomes 0, and 700,000 becomes 600,000.
    TRY(database_.lock()->run("UPDATE games SET earlier_minutes = ?2 WHERE key = ?1", key,
                              std::clamp<std::int64_t>(minutes, 0, most_earlier_minutes)));
    return {};
}

Result<bool> Store::set_lookup(std::string_view key, const std::optional<GameCard>& card, std::int64_t now)
{
    auto slug = card ? std::optional(card->slug) : std::nullopt;
    auto text = card ? std::optional(to_json(*card)) : std::nullopt;
    auto database = database_.lock();
    return database->transaction([&]() -> Result<bool> {
        // Must come before the update, after which the stored text would equal the new one. IS NOT
        // also compares NULL, so no card after no card is not news, except at the first lookup.
        auto news = TRY(database->value<bool>(
            "SELECT looked_at IS NULL OR card IS NOT ?2 FROM games WHERE key = ?1", key, text));
        TRY(database->run("UPDATE games SET slug = ?2, card = ?3, looked_at = ?4 WHERE key = ?1", key, slug,
                          text, now));
        // There is no value when the key is unknown; the update then changed nothing either.
        return news.value_or(false);
    });
}

Result<> Store::set_art_urls(const std::vector<std::pair<std::string, std::string>>& urls)
{
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        // A picture that is already there stays, so of two addresses for one key the first is
        // kept.
        for (const auto& [key, url] : urls)
            TRY(database->run("UPDATE games SET art_url = ?2 WHERE key = ?1 AND art_url IS NULL", key, url));
        return {};
    });
}

Result<> Store::patch_cards_for_slug(std::string_view slug, std::optional<std::int32_t> rating,
                                     std::optional<LibraryStatus> status)
{
    // A lookup may bring new cards at any moment.
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        // All rows are gathered before the first update, so no query is still reading the table
        // while it is written.
        auto cards = TRY(database->all("SELECT key, card FROM games WHERE slug = ?1 AND card IS NOT NULL",
                                       read_texts, slug));
        for (const auto& [key, text] : cards) {
            auto card = from_json<GameCard>(text);
            // A card that cannot be parsed is left as it is and does not stop the others.
            if (!card)
                continue;
            // None means no change, so a rating or status can be set here but not cleared.
            if (rating)
                card->yourRating = rating;
            if (status)
                card->status = status;
            // The new text is another key in read_cards_, so the next read parses the patched card
            // and does not get the old one.
            TRY(database->run("UPDATE games SET card = ?2 WHERE key = ?1", key, to_json(*card)));
        }
        return {};
    });
}

}
