// The program's history: its games, the sessions played, and a few lasting values of other features, in one
// database. Every operation is whole in itself and may be called from any thread. Times are unix seconds.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "base/kept_record.h"
#include "records/games.h"
#include "store/database.h"
#include "store/play_session.h"

namespace pexlo {

class Core;
enum class SignOut;

struct LocalGame {
    std::string key;
    GameSource source{};
    std::string external_id;
    std::string name; // to show
    bool installed = false;
    std::int64_t minutes = 0; // counted on this PC
    std::optional<std::int64_t> last_played_at;
    std::string prompt_state; // "none", "pending", "shown", "skipped", "never"
    std::optional<GameCard> card;
    std::optional<std::int64_t> looked_at; // when the service was asked about it
    bool found_outside = false;            // no launcher lists it
    std::int64_t earlier_minutes = 0;      // from before Pexlo counted
    std::optional<std::string> art_url;
};

// A finished session that the service has not heard of.
struct PendingSession {
    std::int64_t id = 0;
    std::string client_ref; // by which the service recognises a session that comes twice
    GameSource source{};
    std::string external_id, name;
    std::int64_t started_at = 0, ended_at = 0;
    std::optional<std::int64_t> active_minutes;
};

// A game that an account of the Epic Games store owns.
struct EpicOwnedGame {
    std::string id, title;
    std::optional<std::int64_t> played_minutes;
    std::optional<std::string> art_url;
};

struct EpicImportCounts {
    std::uint64_t games = 0, with_hours = 0;
};

// Of a game that was removed from the library.
struct IgnoredFolder {
    PcPath folder;
    bool of_launcher = false;           // else it was found or picked by hand,
    std::optional<std::string> program; // by this file
};

class Store {
public:
    explicit Store(Database database) : database_(std::move(database)) {}
    static Result<std::shared_ptr<Store>> open(const Path& path);

    // Another one after each sign-out. None where it cannot be kept.
    std::optional<std::string> id();

    // Lasting records by name: "settings", "profile", "e2e.pin.somebody". kept_record.h has their rule.
    template <class T>
    T record(std::string_view key)
    {
        return read_kept<T>(kv_get(key), [&] { set_aside(key); });
    }
    template <class T>
    Result<> keep(std::string_view key, const T& record)
    {
        return note_when_lost(key, kv_set(key, to_json(record)));
    }
    // The same as texts.
    std::optional<std::string> kv_get(std::string_view key);
    Result<> kv_set(std::string_view key, std::string_view value);
    std::vector<std::pair<std::string, std::string>> kv_prefix(std::string_view prefix);
    Result<> kv_delete_prefix(std::string_view prefix); // a whole key is a prefix too
    Result<> kv_delete(std::string_view key);

    // The library: what is installed, owned or was played, without what the user said is no game.
    Result<std::vector<LocalGame>> library_games();
    // The same one by one, without the memory for all of them. `visit` must not use the store.
    using GameVisit = std::function<void(LocalGame&&)>;
    Result<> visit_library(const GameVisit& visit);
    // The next two find games that are none as well.
    Result<std::optional<LocalGame>> game(std::string_view key);
    Result<std::vector<LocalGame>> games_by_slug(std::string_view slug);
    // Asked of the service never, or with a card before the one time, or without one before the other.
    Result<std::vector<LocalGame>> games_to_look_up(std::int64_t card_before, std::int64_t no_card_before,
                                                    int limit);
    Result<std::vector<std::string>> ignored_keys();
    Result<std::vector<IgnoredFolder>> ignored_folders();
    Result<std::vector<PlayedGame>> recent_games(int limit);
    Result<std::vector<ScannedGame>> outside_games();
    // Key and the launcher's identifier of each.
    Result<std::vector<std::pair<std::string, std::string>>> epic_games_without_art();
    bool show_playing(std::string_view key);      // whether friends may see it; true for an unknown game
    bool shows_all_called(std::string_view name); // the same of all games with about that name

    // What is installed is exactly this, but for games that no launcher lists.
    Result<> replace_installed(const std::vector<ScannedGame>& games, std::int64_t now);
    Result<> add_owned(const std::vector<ScannedGame>& games, std::int64_t now);
    Result<EpicImportCounts> import_epic_owned(const std::vector<EpicOwnedGame>& games, std::int64_t now);
    // False when the user said that it is no game.
    Result<bool> add_outside_game(const ScannedGame& game, std::int64_t now);
    // For good; what the service has not heard of it yet it never will.
    Result<> ignore_game(std::string_view key);
    Result<> set_prompt_state(std::string_view key, std::string_view state);
    Result<bool> set_show_playing(std::string_view key, bool on); // false: no such game
    Result<> set_earlier_minutes(std::string_view key, std::int64_t minutes);
    // What the service says of the game now. True when that is news.
    Result<bool> set_lookup(std::string_view key, const std::optional<GameCard>& card, std::int64_t now);
    // By key, for games without a picture.
    Result<> set_art_urls(const std::vector<std::pair<std::string, std::string>>& urls);
    // What the user just told the service about a game, in the cards that are kept of it.
    Result<> patch_cards_for_slug(std::string_view slug, std::optional<std::int32_t> rating,
                                  std::optional<LibraryStatus> status);

    // True when the game was never played here before. Its running session is over with this. Nothing is kept
    // of what the user said is no game.
    Result<bool> record_session(const PlaySession& session);
    Result<std::vector<PendingSession>> pending_sessions(int limit);
    Result<> mark_sessions_uploaded(const std::vector<std::int64_t>& ids);
    std::int64_t pending_session_count();
    Result<std::vector<SessionRow>> game_sessions(std::string_view key, int limit); // the newest first
    Result<> prune_uploaded_sessions(std::int64_t now);

    // The sessions that run, so that a crash loses little of them.
    Result<> save_open_sessions(const std::vector<OpenSession>& sessions);
    Result<std::vector<OpenSession>> open_sessions();

    // Everything of the account; only the settings stay. Where the service has signed it out, so does whose
    // data this was, and the rows of the encryption, which removes its own.
    Result<> wipe_account_data(SignOut who);

private:
    void set_aside(std::string_view key);
    template <class... Values>
    Result<> visit_games(const GameVisit& visit, std::string_view condition, const Values&... values);
    template <class... Values>
    Result<std::vector<LocalGame>> find_games(std::string_view condition, const Values&... values);
    std::optional<GameCard> card_from(std::string text); // only while the database is held

    Guarded<Database> database_;
    // By its text: reading them anew would take most of the time of showing a large library.
    std::unordered_map<std::string, std::optional<GameCard>> read_cards_;
};

Result<> make_store(Core& core); // opens the database; a failure ends the start

}
