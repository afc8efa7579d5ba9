// The store's operations on play sessions.
#include "base/random.h"
#include "base/time.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::int64_t kept_for = 400 * 24 * 3600; // seconds after an uploaded session ended

}

// Returns true only for a game's first recorded play. False also stands for an ignored game, for
// which no session row or minutes are written. Row, totals and first-play answer come from one
// transaction, so they agree with each other.
Result<bool> Store::record_session(const PlaySession& session)
{
    const auto& game = *session.game;
    auto key = game.key();
    // Whole minutes, with the rest dropped per session: 61 s gives 1 and 59 s gives 0, so the two
    // together add 1 minute, not 2.
    auto minutes = (session.ended_at - session.started_at) / 60;
    auto reference = TRY(random_uuid());

    auto database = database_.lock();
    return database->transaction([&]() -> Result<bool> {
        // The sessions row and the UPDATE below need a games row. A game that is already known
        // keeps its name and its installed flag, since the insert is then ignored.
        TRY(database->run("INSERT OR IGNORE INTO games (key, source, external_id, name, install_dir, "
                          "installed, first_seen_at) "
                          "VALUES (?1, ?2, ?3, ?4, ?5, 1, ?6)",
                          key, spelling(game.source), game.external_id, game.name, game.install_dir,
                          session.started_at));
        // The user may have said so while it was being played.
        if (TRY(database->value<bool>("SELECT ignored FROM games WHERE key = ?1", key)).value_or(false))
            return false;
        // Old sessions are pruned: the game remembers that there were any.
        bool first = TRY(database->value<bool>(
                             "SELECT last_played_at IS NULL AND NOT EXISTS "
                             "(SELECT 1 FROM sessions WHERE game_key = ?1) FROM games WHERE key = ?1",
                             key))
                         .value_or(false);
        // `first` has to be worked out before this insert, because the new row would itself make
        // NOT EXISTS false.
        TRY(database->run(
            "INSERT INTO sessions (client_ref, game_key, started_at, ended_at, minutes, active_minutes, "
            "first_play) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
            reference, key, session.started_at, session.ended_at, minutes, session.active_secs / 60, first));
        // A session that is recorded late cannot move last_played_at back. The COALESCE is needed
        // because SQLite's two-argument MAX gives NULL as soon as one argument is NULL.
        TRY(database->run("UPDATE games SET minutes = minutes + ?2, "
                          "last_played_at = MAX(COALESCE(last_played_at, 0), ?3) WHERE key = ?1",
                          key, minutes, session.ended_at));
        // Together with the record, or a crash right now would bring the session back and count it twice.
        TRY(database->run("DELETE FROM open_sessions WHERE game_key = ?1", key));
        return first;
    });
}

// Gives the lowest ids first. Reading changes nothing, so the same sessions come back until
// mark_sessions_uploaded is called with their ids.
Result<std::vector<PendingSession>> Store::pending_sessions(int limit)
{
    auto read = [](Row& row) {
        PendingSession session;
        std::string source;
        // Fills the variables by position, so their order must match the columns of the SELECT
        // below.
        row.into(session.id, session.client_ref, source, session.external_id, session.name,
                 session.started_at, session.ended_at, session.active_minutes);
        session.source = stored_source(source);
        return session;
    };
    return database_.lock()->all(
        "SELECT s.id, s.client_ref, g.source, g.external_id, g.name, s.started_at, s.ended_at, "
        "s.active_minutes "
        "FROM sessions s JOIN games g ON g.key = s.game_key WHERE s.uploaded = 0 ORDER BY s.id LIMIT ?1",
        read, limit);
}

Result<> Store::mark_sessions_uploaded(const std::vector<std::int64_t>& ids)
{
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        // An id without a row updates nothing and is no error.
        for (auto id : ids)
            TRY(database->run("UPDATE sessions SET uploaded = 1 WHERE id = ?1", id));
        return {};
    });
}

std::int64_t Store::pending_session_count()
{
    auto count = database_.lock()->value<std::int64_t>("SELECT COUNT(*) FROM sessions WHERE uploaded = 0");
    // The first value_or covers a failed query, the second a missing row; both count as 0.
    return count.value_or(0).value_or(0);
}

Result<std::vector<SessionRow>> Store::game_sessions(std::string_view key, int limit)
{
    auto read = [](Row& row) {
        SessionRow session;
        std::int64_t started_at = 0, ended_at = 0;
        row.into(started_at, ended_at, session.minutes, session.activeMinutes, session.uploaded);
        session.startedAt = unix_to_rfc3339_utc(started_at);
        session.endedAt = unix_to_rfc3339_utc(ended_at);
        return session;
    };
    return database_.lock()->all(
        "SELECT started_at, ended_at, minutes, active_minutes, uploaded FROM sessions "
        "WHERE game_key = ?1 ORDER BY started_at DESC LIMIT ?2",
        read, key, limit);
}

Result<> Store::prune_uploaded_sessions(std::int64_t now)
{
    // Sessions still waiting for upload stay however old they are, and one that ended exactly
    // `kept_for` ago stays too. The game's minutes and last_played_at are not touched, which is
    // how record_session still knows of earlier plays.
    TRY(database_.lock()->run("DELETE FROM sessions WHERE uploaded = 1 AND ended_at < ?1", now - kept_for));
    return {};
}

// Replaces the whole table, so an empty vector clears it and callers must pass every session that
// is still open.
Result<> Store::save_open_sessions(const std::vector<OpenSession>& sessions)
{
    auto database = database_.lock();
    return database->transaction([&]() -> Result<> {
        TRY(database->run("DELETE FROM open_sessions"));
        for (const auto& session : sessions)
            TRY(database->run("INSERT INTO open_sessions (game_key, started_at, last_seen_at, active_secs) "
                              "VALUES (?1, ?2, ?3, ?4)",
                              session.game->key(), session.started_at, session.last_seen_at,
                              session.active_secs));
        return {};
    });
}

// The join leaves out sessions whose game has no row or is ignored. The games are rebuilt from
// source, external_id and name alone; their other fields keep their defaults.
Result<std::vector<OpenSession>> Store::open_sessions()
{
    auto read = [](Row& row) {
        ScannedGame game;
        std::string source;
        OpenSession session;
        row.into(source, game.external_id, game.name, session.started_at, session.last_seen_at,
                 session.active_secs);
        game.source = stored_source(source);
        session.game = std::make_shared<const ScannedGame>(std::move(game));
        return session;
    };
    return database_.lock()->all(
        "SELECT g.source, g.external_id, g.name, o.started_at, o.last_seen_at, o.active_secs "
        "FROM open_sessions o JOIN games g ON g.key = o.game_key WHERE g.ignored = 0",
        read);
}

}
