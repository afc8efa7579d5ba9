/*
 * Opens the history, brings its tables up to date, keeps lasting values as rows of keys and texts,
 * and empties it all at a sign-out. The layout is settled in one transaction before a Store
 * exists, so the operations can rely on each table and column. The free helpers take a Database
 * that the caller already holds, which lets an operation of several steps stay under one lock.
 * Emptying first tries to delete rows; where that fails, it replaces the file, settles the layout
 * again and puts back the rows that stay.
 */
#include "store/store.h"

#include "base/log.h"
#include "base/random.h"
#include "core/core.h"

namespace pexlo {

namespace {

// As the first version had them: what came later stands in `added_columns` alone, which every database gets.
constexpr auto schema = R"(
CREATE TABLE IF NOT EXISTS games (
    key TEXT PRIMARY KEY,
    source TEXT NOT NULL,
    external_id TEXT NOT NULL,
    name TEXT NOT NULL,
    install_dir TEXT,
    installed INTEGER NOT NULL DEFAULT 0,
    minutes INTEGER NOT NULL DEFAULT 0,
    last_played_at INTEGER,
    first_seen_at INTEGER NOT NULL,
    slug TEXT,
    card TEXT,
    prompt_state TEXT NOT NULL DEFAULT 'none'
);
CREATE TABLE IF NOT EXISTS sessions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    client_ref TEXT NOT NULL UNIQUE,
    game_key TEXT NOT NULL REFERENCES games(key) ON DELETE CASCADE,
    started_at INTEGER NOT NULL,
    ended_at INTEGER NOT NULL,
    minutes INTEGER NOT NULL,
    active_minutes INTEGER,
    uploaded INTEGER NOT NULL DEFAULT 0,
    first_play INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS sessions_pending ON sessions (uploaded, id);
CREATE INDEX IF NOT EXISTS sessions_game ON sessions (game_key, started_at DESC);
CREATE TABLE IF NOT EXISTS open_sessions (
    game_key TEXT PRIMARY KEY,
    started_at INTEGER NOT NULL,
    last_seen_at INTEGER NOT NULL,
    active_secs INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS kv (
    k TEXT PRIMARY KEY,
    v TEXT NOT NULL
);
)";

// Of the table `games`.
struct AddedColumn {
    std::string_view name, definition;
};
// SQLite adds a NOT NULL column to a table only with a default, so an entry here needs one unless
// it allows NULL.
constexpr AddedColumn added_columns[] = {
    {"looked_at", "INTEGER"},
    {"found_outside", "INTEGER NOT NULL DEFAULT 0"},
    {"ignored", "INTEGER NOT NULL DEFAULT 0"},
    {"earlier_minutes", "INTEGER NOT NULL DEFAULT 0"},
    {"owned", "INTEGER NOT NULL DEFAULT 0"},
    {"art_url", "TEXT"},
    {"show_playing", "INTEGER NOT NULL DEFAULT 1"},
    {"program", "TEXT"},
};

// This key is not among the rows that stay, so a sign-out removes it and the next id() makes a new
// one.
constexpr std::string_view id_key = "history";

// After a sign-out; ?1 is whether the service ended the session. Settings and keys belong to the PC, and what
// browsers had set before a screen was shared still has to be restored.
const std::string rows_that_stay = "(k IN ('settings', 'overlay', 'keybinds', 'browser_accel') OR "
                                   "(?1 AND (k = 'account' OR k GLOB 'e2e.*')))";

// May run on a new, old or current database: tables are made where they are missing, and a column
// is looked for first, because adding one that exists is an error. A failure midway undoes the
// whole step.
Result<> bring_up_to_date(Database& database)
{
    return database.transaction([&]() -> Result<> {
        TRY(database.run_script(schema));
        for (const auto& column : added_columns) {
            auto there = TRY(database.value<std::int64_t>(
                "SELECT COUNT(*) FROM pragma_table_info('games') WHERE name = ?1", column.name));
            // ALTER TABLE takes no bound values, so name and definition become part of the SQL.
            // Both come from the constants above.
            if (there == 0)
                TRY(database.run("ALTER TABLE games ADD COLUMN " + std::string(column.name) + " " +
                                 std::string(column.definition)));
        }
        return {};
    });
}

// A failed query and a missing key both give none.
std::optional<std::string> get(Database& database, std::string_view key)
{
    return database.value<std::string>("SELECT v FROM kv WHERE k = ?1", key).value_or(std::nullopt);
}

Result<> put(Database& database, std::string_view key, std::string_view value)
{
    TRY(database.run("INSERT INTO kv (k, v) VALUES (?1, ?2) ON CONFLICT(k) DO UPDATE SET v = excluded.v", key,
                     value));
    return {};
}

}

Result<std::shared_ptr<Store>> Store::open(const Path& path)
{
    auto database = TRY(Database::open(path));
    TRY(bring_up_to_date(database));
    return std::make_shared<Store>(std::move(database));
}

std::optional<std::string> Store::id()
{
    auto database = database_.lock(); // for both steps: two may ask at once after a sign-out
    if (auto kept = get(*database, id_key))
        return kept;
    auto made = random_uuid();
    // The identifier is given out only once it is stored, or the next call would answer with a
    // different one.
    return made && put(*database, id_key, *made) ? std::optional(*made) : std::nullopt;
}

std::optional<std::string> Store::kv_get(std::string_view key)
{
    return get(*database_.lock(), key);
}

Result<> Store::kv_set(std::string_view key, std::string_view value)
{
    return put(*database_.lock(), key, value);
}

void Store::set_aside(std::string_view key)
{
    // Renaming frees the key for a fresh record and keeps the unreadable text: "settings" becomes
    // "settings.bad". OR REPLACE lets it take the place of an earlier one of that name.
    if (database_.lock()->run("UPDATE OR REPLACE kv SET k = k || '.bad' WHERE k = ?1", key))
        log_warning("{0} did not read and was kept as {0}.bad", key);
}

std::vector<std::pair<std::string, std::string>> Store::kv_prefix(std::string_view prefix)
{
    // substr compares the prefix literally, where LIKE or GLOB would read some of its characters
    // as wildcards. Values of another type are left out, since a single one would make read_texts
    // fail the whole query.
    return database_.lock()
        ->all("SELECT k, v FROM kv WHERE substr(k, 1, length(?1)) = ?1 AND typeof(v) = 'text'", read_texts,
              prefix)
        .value_or(std::vector<std::pair<std::string, std::string>>());
}

Result<> Store::kv_delete_prefix(std::string_view prefix)
{
    // An empty prefix matches each key, so it would empty the table.
    TRY(database_.lock()->run("DELETE FROM kv WHERE substr(k, 1, length(?1)) = ?1", prefix));
    return {};
}

Result<> Store::kv_delete(std::string_view key)
{
    TRY(database_.lock()->run("DELETE FROM kv WHERE k = ?1", key));
    return {};
}

Result<> Store::wipe_account_data(SignOut who)
{
    auto database = database_.lock();
    std::int64_t by_service = who == SignOut::ByService;
    auto wiped = database->transaction([&]() -> Result<> {
        TRY(database->run_script("DELETE FROM open_sessions; DELETE FROM sessions; DELETE FROM games"));
        // ?1 is 1 only for ByService, and then "account" and the "e2e." rows stay too. Otherwise
        // just the four rows named first do.
        TRY(database->run("DELETE FROM kv WHERE NOT " + rows_that_stay, by_service));
        return {};
    });
    // Until then the old pages lie in the file, and in the log beside it.
    if (wiped)
        wiped = database->run_script("PRAGMA wal_checkpoint(TRUNCATE)");
    if (wiped)
        return {};

    // On a full disk nothing can be deleted from a database, but the whole file can.
    log_warning("The history is begun anew, for it could not be emptied: {}", wiped.error().message());
    // These rows must be read before the file is deleted. If that fails as well, the new history
    // starts without them.
    auto kept = database->all("SELECT k, v FROM kv WHERE " + rows_that_stay, read_texts, by_service)
                    .value_or(std::vector<std::pair<std::string, std::string>>());
    TRY(database->begin_anew());
    // The new file has no tables yet, and put() needs kv.
    TRY(bring_up_to_date(*database));
    for (const auto& [key, value] : kept)
        TRY(put(*database, key, value));
    return {};
}

Result<> make_store(Core& core)
{
    auto store = Store::open(core.data_folder / "pexlo.db");
    if (!store)
        return said("Could not open the history: " + store.error().message());
    // The core gets the store only after it was opened and brought up to date; on a failure
    // core.store is left as it was.
    core.store = std::move(*store);
    return {};
}

}
