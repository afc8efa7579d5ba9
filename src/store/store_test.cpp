/*
 * Exercises the store on real SQLite files in a temporary folder, from opening and upgrading a
 * database through scans, sessions, lookups and imports to signing out on a full disk. The
 * StoreTest fixture opens a new store for each test and builds games and sessions for it. Tests
 * write through one store method and read back through others, so they check what the database
 * kept. Some go past the store and look at file modes, table columns or the raw bytes of the file.
 * FullDisk changes a limit of the whole process, so it lives only in the scope that needs it.
 */
#include "store/store.h"

#include <csignal>

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "base/files.h"
#include "core/core.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

// 2027-01-15T08:00:00Z, the time that SessionsAddUp expects written out.
constexpr std::int64_t now = 1'800'000'000;

// No file of this process grows beyond what an empty database needs.
class FullDisk {
public:
    FullDisk()
    {
        // Without this, the first write beyond the limit would end the test process with a signal.
        // Ignored, the signal turns into an ordinary write error that the store can report.
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &before_);
        // Only the soft limit is lowered. With the hard limit kept, the destructor can raise it
        // again without special rights. The limit counts for each file, not for all of them
        // together.
        rlimit full = {.rlim_cur = 150'000, .rlim_max = before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before_); }

private:
    rlimit before_;
};

class StoreTest : public testing::Test {
protected:
    ScannedGame game(std::string id, std::string name, GameSource source = GameSource::Steam)
    {
        return {.external_id = std::move(id),
                .name = std::move(name),
                .install_dir = "C:\\Games\\X",
                .source = source};
    }
    // `seconds` is the length, from which the end is worked out. `active` is independent of it and
    // defaults to one active minute.
    PlaySession played(const ScannedGame& game, std::int64_t start, std::int64_t seconds,
                       std::int64_t active = 60)
    {
        return {std::make_shared<const ScannedGame>(game), start, start + seconds, active};
    }
    LocalGame stored(std::string_view key) { return store->game(key).value().value(); }
    std::vector<std::string> keys(const std::vector<LocalGame>& games)
    {
        std::vector<std::string> keys;
        for (const auto& game : games)
            keys.push_back(game.key);
        // Lets the tests compare with ElementsAre whatever order the store returns.
        std::ranges::sort(keys);
        return keys;
    }

    // Each with its table.
    static auto columns(const Path& path)
    {
        // Gives pairs of table and "column type", enough to compare two databases by their
        // columns. Defaults and constraints are not part of it.
        return Database::open(path)
            .value()
            .all("SELECT t.name, c.name || ' ' || c.type FROM sqlite_master t, pragma_table_info(t.name) c "
                 "WHERE t.type = 'table'",
                 read_texts)
            .value();
    }

    // The order of these members matters: `path` is built from `folder` and `store` from `path`,
    // and destruction runs backwards, so the fixture lets go of the store before the folder.
    TemporaryFolder folder;
    // Nothing here creates "new", so opening the store has to.
    Path path = folder / "new/pexlo.db";
    std::shared_ptr<Store> store = Store::open(path).value();
};

}

TEST_F(StoreTest, OnlyTheUserReadsItsFiles)
{
    // A write first, so that SQLite's -wal and -shm files exist beside the database when they are
    // looked at.
    ASSERT_TRUE(store->kv_set("settings", "{}"));
    for (const auto* name : {"pexlo.db", "pexlo.db-wal", "pexlo.db-shm"}) {
        struct stat facts;
        ASSERT_EQ(stat((path.parent_path() / name).c_str(), &facts), 0) << name;
        // The mask drops the file type bits; 0600 is reading and writing for the owner alone.
        EXPECT_EQ(facts.st_mode & 0777, 0600u) << name;
    }
}

TEST_F(StoreTest, AHiddenGameIsKnownByAboutItsName)
{
    // `listed` is the name of the hidden game, `asked` the name looked up, and `shown` the answer
    // expected while it is hidden. Case and the trademark sign make no difference, and an edition
    // after a colon counts as the same game in both directions. A mere common beginning does not:
    // "It" leaves "Italo Racer" alone.
    const struct {
        std::string listed, asked;
        bool shown;
    } cases[] = {
        {"Drumlin™", "drumlin", false},  {"Drumlin", "Drumlin: Gold Edition", false},
        {"月鼓", "月鼓", false},         {"★", "★", false},
        {"It", "Italo Racer", true},     {"★", "Drumlin", true},
        {"月鼓", "月鼓：完全版", false}, {"Drumlin:Gold", "Drumlin", false},
        {"Don", "Don't Stop", true},
    };
    for (const auto& [listed, asked, shown] : cases) {
        // The external id stays "1", so each round renames the same game and the name of the round
        // before no longer plays a part.
        ASSERT_TRUE(
            store->replace_installed({{.external_id = "1", .name = listed, .source = GameSource::Steam}}, 1));
        ASSERT_TRUE(store->set_show_playing("STEAM:1", true));
        // Checked while the game is shown, so that a later false can only come from hiding it.
        EXPECT_TRUE(store->shows_all_called(asked)) << asked;
        ASSERT_TRUE(store->set_show_playing("STEAM:1", false));
        EXPECT_EQ(store->shows_all_called(asked), shown) << listed << " and " << asked;
    }
}

TEST_F(StoreTest, ARemovedGameIsNotNamedAndSilencesNoOther)
{
    std::vector<ScannedGame> games;
    for (auto name : {"Drumlin", "Esker: Gold Edition"})
        games.push_back({.external_id = name, .name = name, .source = GameSource::Steam});
    ASSERT_TRUE(store->replace_installed(games, 1));
    for (const auto& game : games) {
        ASSERT_TRUE(store->ignore_game(game.key()));
        EXPECT_FALSE(store->show_playing(game.key()));
    }
    // "Esker" is asked for without its edition, so a removed game is matched as loosely as a
    // hidden one.
    for (auto name : {"drumlin", "Esker"})
        EXPECT_FALSE(store->shows_all_called(name)) << name;
    // The number makes it another game, although it begins with the removed name.
    EXPECT_TRUE(store->shows_all_called("Drumlin 2"));
}

TEST_F(StoreTest, ADatabaseOfAnEarlierVersionKeepsItsGames)
{
    auto old = folder / "old.db";
    {
        // The inner scope closes this connection before the store opens the file.
        auto database = Database::open(old).value();
        // This games table has no `ignored` column, which record_session reads, so opening the
        // store must add what is missing and keep the row.
        ASSERT_TRUE(database.run_script(
            "CREATE TABLE games (key TEXT PRIMARY KEY, source TEXT NOT NULL, external_id TEXT NOT NULL, "
            "name TEXT NOT NULL, install_dir TEXT, installed INTEGER NOT NULL DEFAULT 0, minutes INTEGER NOT "
            "NULL "
            "DEFAULT 0, last_played_at INTEGER, first_seen_at INTEGER NOT NULL, slug TEXT, card TEXT, "
            "prompt_state TEXT NOT NULL DEFAULT 'none');"
            "CREATE TABLE sessions (id INTEGER PRIMARY KEY AUTOINCREMENT, client_ref TEXT NOT NULL UNIQUE, "
            "game_key TEXT NOT NULL REFERENCES games(key) ON DELETE CASCADE, started_at INTEGER NOT NULL, "
            "ended_at INTEGER NOT NULL, minutes INTEGER NOT NULL, active_minutes INTEGER, "
            "uploaded INTEGER NOT NULL DEFAULT 0, first_play INTEGER NOT NULL DEFAULT 0);"
            "CREATE TABLE open_sessions (game_key TEXT PRIMARY KEY, started_at INTEGER NOT NULL, "
            "last_seen_at INTEGER NOT NULL, active_secs INTEGER NOT NULL);"
            "CREATE TABLE kv (k TEXT PRIMARY KEY, v TEXT NOT NULL);"
            "INSERT INTO games (key, source, external_id, name, minutes, first_seen_at) "
            "VALUES ('STEAM:480', 'steam', '480', 'Old', 7, 1)"));
    }
    store = Store::open(old).value();
    auto game = stored("STEAM:480");
    // The row says 'steam', which is not a spelling the store knows. It is read as Manual while
    // the key stays STEAM:480.
    EXPECT_EQ(game.source, GameSource::Manual) << "an unknown word";
    EXPECT_EQ(game.minutes, 7);
    EXPECT_EQ(game.looked_at, std::nullopt);
    EXPECT_TRUE(store->show_playing("STEAM:480"));
    // Opened while the first store still has the same file in use.
    EXPECT_TRUE(Store::open(old)) << "a second start finds nothing to do";
    // Compared without order, since SQLite puts an added column at the end of its table.
    EXPECT_THAT(columns(old), testing::UnorderedElementsAreArray(columns(path)))
        << "a column that came later belongs into `added_columns`, never into `schema`";
}

TEST_F(StoreTest, AFileThatIsNoDatabaseIsSaidSo)
{
    ASSERT_TRUE(replace_file(folder / "broken.db", std::string(5000, 'x')));
    auto opened = Store::open(folder / "broken.db");
    ASSERT_FALSE(opened);
    EXPECT_THAT(opened.error().message(), testing::HasSubstr("The history on this PC could not be read"));
}

TEST_F(StoreTest, ValuesByName)
{
    ASSERT_TRUE(store->kv_set("e2e.pin.ann", "1"));
    ASSERT_TRUE(store->kv_set("e2e.pin.ann", "2"));
    // Differs from the others only in case, and must be neither found nor deleted by the prefix
    // "e2e.".
    ASSERT_TRUE(store->kv_set("E2E.pin.bob", "3"));
    // The quote, semicolon and comment mark would break a statement that had the value pasted into
    // its text.
    ASSERT_TRUE(store->kv_set("settings", "it's; -- %"));
    EXPECT_EQ(store->kv_get("settings"), "it's; -- %");
    EXPECT_EQ(store->kv_get("nothing"), std::nullopt);
    EXPECT_THAT(store->kv_prefix("e2e."), ElementsAre(Pair("e2e.pin.ann", "2")));
    ASSERT_TRUE(store->kv_delete_prefix("e2e."));
    EXPECT_EQ(store->kv_prefix("").size(), 2u);
}

TEST_F(StoreTest, ARecordThatDoesNotReadIsSetAsideBeforeTheNextOne)
{
    using Numbers = std::vector<int>;
    // The first text is cut off; the second is valid JSON but no list. Both must read as nothing
    // and be copied to "numbers.bad" before `keep` writes over them.
    for (auto text : {"[1,", "{}"}) {
        ASSERT_TRUE(store->kv_set("numbers", text));
        EXPECT_EQ(store->record<std::optional<Numbers>>("numbers"), std::nullopt);
        EXPECT_EQ(store->kv_get("numbers.bad"), text);
        ASSERT_TRUE(store->keep("numbers", Numbers{1, 2}));
        EXPECT_EQ(store->record<Numbers>("numbers"), Numbers({1, 2}));
    }
    ASSERT_TRUE(store->kv_set("nothing", ""));
    EXPECT_EQ(store->record<Numbers>("nothing"), Numbers());
    EXPECT_EQ(store->kv_get("nothing.bad"), std::nullopt);
}

TEST_F(StoreTest, AScanDecidesWhatIsInstalled)
{
    ASSERT_TRUE(store->replace_installed({game("1", "One"), game("2", "Two")}, now));
    ASSERT_TRUE(store->add_outside_game(game("own", "Own", GameSource::Manual), now).value());
    // Game 1 is missing from this second scan: it loses its installed flag but keeps its row. The
    // manual game is missing too and stays in the library, because it did not come from a scan.
    ASSERT_TRUE(store->replace_installed({game("2", "Two, renamed")}, now));
    EXPECT_THAT(keys(store->library_games().value()), ElementsAre("MANUAL:own", "STEAM:2"));
    EXPECT_EQ(stored("STEAM:2").name, "Two, renamed");
    EXPECT_FALSE(stored("STEAM:1").installed);

    // Owned games are in the library without being installed.
    ASSERT_TRUE(store->add_owned({game("1", "Other name")}, now));
    EXPECT_THAT(keys(store->library_games().value()), ElementsAre("MANUAL:own", "STEAM:1", "STEAM:2"));
    // add_owned leaves the name of a known game as it was, whereas the scan above did rename game
    // 2.
    EXPECT_EQ(stored("STEAM:1").name, "One");
}

TEST_F(StoreTest, AForgottenGameStaysForgotten)
{
    auto own = game("own", "Own", GameSource::Manual);
    own.exe_names = {"own.exe"};
    ASSERT_TRUE(store->add_outside_game(own, now).value());
    EXPECT_THAT(store->outside_games().value().at(0).exe_names, ElementsAre("own.exe"));
    ASSERT_TRUE(store->record_session(played(own, now, 60)));
    // The game gets one uploaded session, one waiting and one open, so that the effect of ignoring
    // it can be seen on each kind.
    auto sent = store->pending_sessions(10).value().at(0).id;
    ASSERT_TRUE(store->mark_sessions_uploaded({sent}));
    ASSERT_TRUE(store->record_session(played(own, now + 100, 60)));
    ASSERT_TRUE(store->save_open_sessions({{std::make_shared<const ScannedGame>(own), now, now, 0}}));

    ASSERT_TRUE(store->ignore_game("MANUAL:own"));
    // The call itself succeeds; the false inside says that the game was not taken back.
    EXPECT_FALSE(store->add_outside_game(own, now).value());
    EXPECT_THAT(store->library_games().value(), IsEmpty());
    EXPECT_THAT(store->outside_games().value(), IsEmpty());
    EXPECT_THAT(store->open_sessions().value(), IsEmpty());
    // Succeeds as well, but record_session stops at the ignored flag and stores nothing.
    ASSERT_TRUE(store->record_session(played(own, now + 200, 60)));
    EXPECT_EQ(store->pending_session_count(), 0) << "the service never hears of the rest";
    // The uploaded session is the one left. The waiting one went when the game was ignored.
    EXPECT_EQ(store->game_sessions("MANUAL:own", 8).value().size(), 1u);
    EXPECT_THAT(store->ignored_keys().value(), ElementsAre("MANUAL:own"));
}

TEST_F(StoreTest, SessionsAddUp)
{
    auto one = game("1", "One");
    EXPECT_TRUE(store->record_session(played(one, now, 61, 59)).value()) << "the first play";
    // Ends at now - 941, before the session already recorded, and its 59 s add no whole minute.
    // The total therefore stays at 1 and last_played_at at now + 61.
    EXPECT_FALSE(store->record_session(played(one, now - 1000, 59)).value());
    EXPECT_EQ(stored("STEAM:1").minutes, 1);
    EXPECT_EQ(stored("STEAM:1").last_played_at, now + 61) << "never moves back";
    auto sessions = store->game_sessions("STEAM:1", 1).value();
    ASSERT_EQ(sessions.size(), 1u);
    // The limit of 1 picks the session that started later. Its 59 active seconds are 0 active
    // minutes.
    EXPECT_EQ(sessions[0], (SessionRow{"2027-01-15T08:00:00Z", "2027-01-15T08:01:01Z", 1, 0, false}));

    // A history that was pruned does not make the next play a first one.
    auto waiting = store->pending_sessions(100).value();
    ASSERT_EQ(waiting.size(), 2u);
    EXPECT_NE(waiting[0].client_ref, waiting[1].client_ref);
    ASSERT_TRUE(store->mark_sessions_uploaded({waiting[0].id, waiting[1].id}));
    constexpr std::int64_t kept = 400 * 86400;
    // The cutoff is now exactly now + 61, the end of the later session. Only sessions that ended
    // before it go, so that one stays until the cutoff moves one second on.
    ASSERT_TRUE(store->prune_uploaded_sessions(now + 61 + kept));
    EXPECT_EQ(store->game_sessions("STEAM:1", 8).value().size(), 1u);
    ASSERT_TRUE(store->prune_uploaded_sessions(now + 62 + kept));
    EXPECT_THAT(store->game_sessions("STEAM:1", 8).value(), IsEmpty());
    // Both rows are gone by now, but last_played_at is still set, so this is no first play.
    EXPECT_FALSE(store->record_session(played(one, now + 2 * kept, 60)).value());
}

TEST_F(StoreTest, ARecordedSessionIsNoLongerOpen)
{
    auto one = game("1", "One"), two = game("2", "Two");
    // Gives games 1 and 2 their rows. Game 3 never gets one, so its open session is saved but not
    // returned; that of game 1 goes with record_session, which leaves game 2.
    ASSERT_TRUE(store->replace_installed({one, two}, now));
    ASSERT_TRUE(
        store->save_open_sessions({{std::make_shared<const ScannedGame>(one), now, now + 90, 80},
                                   {std::make_shared<const ScannedGame>(two), now, now + 91, 81},
                                   {std::make_shared<const ScannedGame>(game("3", "Gone")), now, now, 0}}));
    ASSERT_TRUE(store->record_session(played(one, now, 90)));
    auto open = store->open_sessions().value();
    ASSERT_EQ(open.size(), 1u);
    EXPECT_EQ(open[0].game->key(), "STEAM:2");
    EXPECT_EQ(open[0].last_seen_at, now + 91);
    EXPECT_EQ(open[0].active_secs, 81);
}

TEST_F(StoreTest, LookupsAreRepeatedInTheirTime)
{
    ASSERT_TRUE(store->replace_installed({game("1", "Known"), game("2", "Unknown"), game("3", "New")}, now));
    ASSERT_TRUE(store->set_lookup("STEAM:1", GameCard{.slug = "known", .title = "Known"}, now - 3700));
    ASSERT_TRUE(store->set_lookup("STEAM:2", std::nullopt, now - 1300));
    auto due = [&](std::int64_t time) {
        // A lookup that found a card is due again after 3600 s, one that found nothing after 1200
        // s, and a game never looked up at once.
        return keys(store->games_to_look_up(time - 3600, time - 1200, 100).value());
    };
    EXPECT_THAT(due(now), ElementsAre("STEAM:1", "STEAM:2", "STEAM:3"));
    // Seen 200 s earlier, the lookups are 3500 s and 1100 s old, both still within their time.
    EXPECT_THAT(due(now - 200), ElementsAre("STEAM:3"));

    ASSERT_TRUE(store->patch_cards_for_slug("known", 9, LibraryStatus::Completed));
    EXPECT_EQ(stored("STEAM:1").card->yourRating, 9);
    EXPECT_EQ(stored("STEAM:1").card->status, LibraryStatus::Completed);
    // A lookup without a result also takes away the earlier card, so the slug no longer leads to
    // the game.
    ASSERT_TRUE(store->set_lookup("STEAM:1", std::nullopt, now));
    EXPECT_THAT(store->games_by_slug("known").value(), IsEmpty());
}

TEST_F(StoreTest, ImportedHoursLeaveOutWhatWasCountedHere)
{
    auto epic = [&](std::string id) { return game(std::move(id), "x", GameSource::Epic); };
    ASSERT_TRUE(store->record_session(played(epic("a"), now, 45 * 60)));
    ASSERT_TRUE(store->replace_installed({epic("a"), epic("none")}, now));
    ASSERT_TRUE(store->ignore_game("EPIC:none"));
    auto counts = store
                      ->import_epic_owned({{"a", "A", 30, "https://art/a"},
                                           {"b", "B", 1'000'000, std::nullopt},
                                           {"c", "C", std::nullopt, std::nullopt},
                                           {"none", "None", 50, "https://art/none"}},
                                          now)
                      .value();
    // The ignored game is not counted, which leaves a, b and c. Only a and b came with a number,
    // and a counts even though nothing of its 30 is left.
    EXPECT_EQ(counts.games, 3u);
    EXPECT_EQ(counts.with_hours, 2u);
    // 30 imported minutes less the 45 recorded here would be below zero, so the result stops at 0.
    EXPECT_EQ(stored("EPIC:a").earlier_minutes, 0);
    EXPECT_EQ(stored("EPIC:a").art_url, "https://art/a");
    // The imported 1,000,000 is cut to a ceiling of 600,000.
    EXPECT_EQ(stored("EPIC:b").earlier_minutes, 600'000);
    EXPECT_EQ(stored("EPIC:none").art_url, std::nullopt);
    EXPECT_THAT(store->epic_games_without_art().value(),
                ElementsAre(Pair("EPIC:b", "b"), Pair("EPIC:c", "c")));
}

TEST_F(StoreTest, SigningOutLeavesTheSettings)
{
    ASSERT_TRUE(store->record_session(played(game("1", "One"), now, 60)));
    for (auto row : {"settings", "overlay", "keybinds", "profile"})
        ASSERT_TRUE(store->kv_set(row, "{}"));
    ASSERT_TRUE(store->wipe_account_data(SignOut::ByPerson));
    // Of the four rows only "profile" goes.
    EXPECT_THAT(store->kv_prefix(""),
                UnorderedElementsAre(Pair("settings", "{}"), Pair("overlay", "{}"), Pair("keybinds", "{}")));
    EXPECT_THAT(store->recent_games(10).value(), IsEmpty());
    EXPECT_EQ(store->pending_session_count(), 0);
}

// To delete from a database takes more room than its file has.
TEST_F(StoreTest, AFullDiskKeepsNobodysHistory)
{
    // 100 names of 5,000 characters make 500,000 bytes of history, well over the 150,000 that
    // FullDisk allows a file.
    std::string long_name(5000, 'x');
    for (int i = 0; i < 100; ++i)
        ASSERT_TRUE(store->record_session(played(game(std::to_string(i), long_name), now, 60)));
    ASSERT_TRUE(store->kv_set("settings", "{}"));
    ASSERT_TRUE(store->kv_set("account", "somebody"));
    {
        FullDisk disk;
        // Shows that the limit really bites before the wipe is tried under it.
        ASSERT_FALSE(store->kv_set("profile", std::string(500'000, 'x')));
        ASSERT_TRUE(store->wipe_account_data(SignOut::ByPerson));
    }
    EXPECT_THAT(store->kv_prefix(""), ElementsAre(Pair("settings", "{}")));
    EXPECT_THAT(store->recent_games(10).value(), IsEmpty());
    EXPECT_EQ(store->pending_session_count(), 0);
    // Looks at the raw bytes, because SQLite can leave the text of deleted rows in unused pages
    // where no query would show it.
    EXPECT_FALSE(read_file(path)->contains(long_name));

    ASSERT_TRUE(store->record_session(played(game("1", "One"), now, 60)));
    // Closing and opening again proves that the session went into the file at `path`, not into one
    // that is no longer there.
    store = nullptr;
    EXPECT_EQ(Store::open(path).value()->pending_session_count(), 1);
}

TEST_F(StoreTest, WhatCanNeitherBeEmptiedNorDeletedStaysInUse)
{
    ASSERT_TRUE(store->kv_set("account", std::string(200'000, 'x')));
    // The store keeps its connection to the moved file, while `path` becomes a folder with
    // something in it, which cannot be deleted like a file.
    std::filesystem::rename(path, folder / "elsewhere");
    std::filesystem::create_directories(path / "no file");
    FullDisk disk;
    // The second round shows that a failed wipe leaves the store readable and can be tried again
    // with the same outcome.
    for (int sign_out : {1, 2}) {
        EXPECT_FALSE(store->wipe_account_data(SignOut::ByPerson)) << sign_out;
        EXPECT_TRUE(store->kv_get("account")) << sign_out;
    }
}

}
