/*
 * Checks how the tracker assigns processes to games and counts play time, on a fake system where
 * time passes only when a test moves it. A test hands over a library, edits the process list, the
 * foreground window or the idle time, and then looks; the events that come back are turned into
 * short strings and compared in order. Which process belongs to which game is checked through the
 * index or the tracker's process lists. Sessions build up from look to look, so the order of edits
 * and looks decides the expected seconds.
 */
#include "library/tracker.h"

#include <gmock/gmock.h>

#include "platform/fake/fake_platform.h"

namespace pexlo {

namespace {

using testing::ElementsAre;

class TrackerTest : public testing::Test {
protected:
    // The id also serves as the name, so a test can expect either from one word: "foo" gives the
    // name "foo" and, with the default source, the key "STEAM:foo".
    static ScannedGame game(std::string id, PcPath folder, std::vector<std::string> programs = {},
                            GameSource source = GameSource::Steam)
    {
        return {id, id, std::move(folder), std::move(programs), source};
    }

    // Looks at the programs now; gives "started KEY", "ended KEY", or "played KEY ELAPSED ACTIVE".
    std::vector<std::string> look()
    {
        std::vector<std::string> seen;
        // Looking does not move the time, so two calls in a row look at the same second.
        for (const auto& event : tracker.scan(now)) {
            if (const auto* started = std::get_if<GameStarted>(&event))
                seen.push_back("started " + started->game->key());
            else if (const auto* ended = std::get_if<GameEnded>(&event); ended && ended->session)
                seen.push_back("played " + ended->game->key() + " " +
                               std::to_string(ended->session->ended_at - ended->session->started_at) + " " +
                               std::to_string(ended->session->active_secs));
            else if (ended)
                seen.push_back("ended " + ended->game->key());
            else
                seen.push_back("found " + std::get<OutsideGame>(event).name);
        }
        return seen;
    }
    // Looks every two seconds until the time has passed.
    std::vector<std::string> look_for(std::int64_t seconds)
    {
        std::vector<std::string> seen;
        // The end is fixed before the first step, and the time moves before each look: 10 seconds
        // are five looks, the last exactly at the end. An odd number would overshoot by one
        // second.
        for (auto end = now + seconds; now < end;) {
            now += 2;
            for (auto& event : look())
                seen.push_back(std::move(event));
        }
        return seen;
    }

    FakeSystem system;
    // Must stay below the fake system, since members are built in the order of their declaration
    // and this one takes its platform from there.
    Tracker tracker{system.platform()};
    std::int64_t now = 1'800'000'000;
};

}

TEST_F(TrackerTest, AProgramBelongsToTheGameAroundIt)
{
    ExeIndex index(
        [] {
            std::vector<SharedGame> games;
            for (auto& each :
                 {game("outer", "C:/Games/Foo"), game("inner", "c:\\games\\foo\\Bar\\"),
                  game("nowhere", "", {"nowhere.exe"}), game("a", "D:\\A", {"shared.exe", "a.exe"}),
                  game("b", "D:\\B", {"Shared.exe"}),
                  game("picked", "C:\\Users\\me\\Downloads", {"picked.exe"}, GameSource::Manual)})
                games.push_back(std::make_shared<const ScannedGame>(each));
            return games;
        }(),
        FakeSystem().platform());
    struct Case {
        const char *path, *game;
    };
    for (auto [path, expected] : {
             Case{"C:\\Games\\Foo\\bin\\foo.exe", "outer"},
             {"\\\\?\\C:\\Games\\Foo\\BAR\\bar.exe", "inner"},
             {"C:\\Games\\Foobar\\x.exe", nullptr},
             {"C:\\Users\\me\\Downloads\\Picked.exe", "picked"},
             {"C:\\Users\\me\\Downloads\\pexlo.exe", nullptr},
             {"C:\\Users\\me\\Downloads\\other\\picked.exe", nullptr},
             {"", nullptr},
         }) {
        auto found = index.by_folder(path);
        // No game here has an empty name, so an empty string on either side can only mean that
        // none was found.
        EXPECT_EQ(found ? found->name : "", expected ? expected : "") << path;
    }
    EXPECT_EQ(index.by_name("a.exe")->name, "a");
    // Two games list this name, differing only in case, so the name alone cannot decide between
    // them.
    EXPECT_EQ(index.by_name("shared.exe"), nullptr);
}

TEST_F(TrackerTest, APlayIsShownOnceItLastsAndKeptWhenItWasLongEnough)
{
    tracker.set_library({game("foo", "C:\\Foo")});
    look();
    system.processes->add(50, "C:\\Foo\\foo.exe");
    system.processes->add(51, "C:\\Foo\\crashpad_handler.exe");
    system.desktop->foreground = 50;
    // The game is first seen at second 2. It stays unannounced through second 8 and is shown at
    // second 10.
    EXPECT_THAT(look_for(8), ElementsAre());
    EXPECT_EQ(tracker.current_game(), std::nullopt);
    EXPECT_THAT(look_for(2), ElementsAre("started STEAM:foo"));
    EXPECT_THAT(tracker.processes_now("STEAM:foo"), ElementsAre(50));
    EXPECT_THAT(look_for(100), ElementsAre());

    // From here the game still runs in front, but without the user: these seconds lengthen the
    // session and add nothing to its active time.
    system.desktop->idle = 300;
    EXPECT_THAT(look_for(50), ElementsAre());
    // A restart within the grace goes on with the session.
    system.processes->end(50);
    EXPECT_THAT(look_for(18), ElementsAre());
    system.processes->add(52, "C:\\Foo\\foo.exe");
    EXPECT_THAT(look_for(2), ElementsAre());
    system.processes->end(52);
    EXPECT_THAT(look_for(18), ElementsAre());
    // First seen at second 2 and last at 180, which makes 178. Active are the 10 and 100 seconds
    // before the user went idle. The end is told at second 200, when the game has been gone for
    // 20, and the wait itself is not counted.
    EXPECT_THAT(look_for(2), ElementsAre("played STEAM:foo 178 110"));
}

TEST_F(TrackerTest, AGameThatTheUserClosedIsOverOnceItIsGone)
{
    tracker.set_library({game("foo", "C:\\Foo")});
    look();
    system.processes->add(50, "C:\\Foo\\foo.exe");
    system.desktop->foreground = 50;
    look_for(100);
    tracker.expect_end("STEAM:foo");
    EXPECT_THAT(look_for(10), ElementsAre()); // it still saves
    system.processes->end(50);
    // Without the expected end this would take 20 seconds. Seen from second 2 to 110, the game has
    // 108 seconds; the looks add up to 110 active ones, which are cut to the length of the
    // session.
    EXPECT_THAT(look_for(2), ElementsAre("played STEAM:foo 108 108"));
}

TEST_F(TrackerTest, WhatCountsAsPlayed)
{
    struct Case {
        std::int64_t elapsed, active;
        const char* outcome;
    };
    // Both times need at least 60 seconds, and active time is cut to the elapsed time, as 70 to
    // 60. Very long sessions need more: over six hours one active minute is still enough, but over
    // eight hours 1200 seconds, about 4.2 percent, are too few and 1440, exactly 5 percent,
    // suffice.
    for (auto [elapsed, active, outcome] : {
             Case{1000, 59, "ended STEAM:foo"},
             {59, 59, "ended STEAM:foo"},
             {60, 60, "played STEAM:foo 60 60"},
             {60, 70, "played STEAM:foo 60 60"},
             {21600, 60, "played STEAM:foo 21600 60"},
             {28800, 1200, "ended STEAM:foo"},
             {28800, 1440, "played STEAM:foo 28800 1440"},
         }) {
        Tracker fresh(system.platform());
        // Each case gets a new tracker, so that no session or time of the last look is left from
        // the case before.
        std::swap(tracker, fresh);
        tracker.set_library({game("foo", "C:\\Foo")});
        ASSERT_TRUE(tracker.restore_session("STEAM:foo", now - elapsed, now, active));
        system.processes->add(50, "C:\\Foo\\foo.exe");
        EXPECT_THAT(look(), ElementsAre("started STEAM:foo")) << "it went on while Pexlo was away";
        system.processes->end(50);
        // Long enough for the grace to run out, yet short of the gap that would be taken for a
        // pause of the PC.
        now += 20;
        EXPECT_THAT(look(), ElementsAre(outcome)) << elapsed << " " << active;
    }
    EXPECT_FALSE(tracker.restore_session("STEAM:gone", now, now, 0));
}

TEST_F(TrackerTest, APauseOfThePcEndsWhatRan)
{
    tracker.set_library({game("foo", "C:\\Foo")});
    system.processes->add(50, "C:\\Foo\\foo.exe");
    system.desktop->foreground = 50;
    look();
    EXPECT_THAT(look_for(100), ElementsAre("started STEAM:foo"));
    // A gap of 30 seconds still counts as played, one of 31 is a pause. The session therefore ends
    // at the look before it, with 100 + 30 seconds, and the program, still running, begins
    // another.
    now += 30;
    EXPECT_THAT(look(), ElementsAre());
    now += 31;
    EXPECT_THAT(look(), ElementsAre("played STEAM:foo 130 130"));
    EXPECT_THAT(look_for(4), ElementsAre("started STEAM:foo"));
    now -= 3600;
    EXPECT_THAT(look(), ElementsAre("ended STEAM:foo")) << "the clock was set back";
}

TEST_F(TrackerTest, ProgramsWithoutAPathAreKnownByTheirName)
{
    tracker.set_library({game("foo", "C:\\Foo", {"foo.exe"})});
    system.processes->running = {{"foo.exe", 50}, {"foo.exe", 4}};
    system.processes->add(51, "C:\\Elsewhere\\foo.exe");
    look();
    // A known path outweighs the name: 51 is called foo.exe as well, but lies outside the game's
    // folder.
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre(50));

    // Another program under the same number is looked at anew.
    system.processes->running = {{"bar.exe", 50}};
    now += 2;
    look();
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre());
}

TEST_F(TrackerTest, WhatAGamesScriptRunsFromElsewhereIsTheGame)
{
    tracker.set_library({game("own", "C:\\Games\\Own", {"start.sh"}, GameSource::Manual)});
    auto& processes = *system.processes;
    processes.add(50, "C:\\Games\\Own\\start.sh");
    processes.add(51, "C:\\Games\\Own\\tools\\run.sh", 50);
    processes.add(52, "Z:\\usr\\bin\\java", 51);
    processes.add(53, "Z:\\usr\\bin\\gedit", 52);
    processes.add(54, "Z:\\usr\\bin\\java");
    // A picture that the game shows, and a service that it needed first and that stays.
    processes.add(55, "Z:\\usr\\bin\\viewer", 52);
    processes.add(56, "Z:\\usr\\bin\\soundserver", 1);
    processes.started_from[56] = "C:\\Games\\Own\\start.sh";
    processes.add(57, "Z:\\home\\me\\prefix\\drive_c\\windows\\services.exe", 50);
    // As the menu tells, a meeting and an emulator.
    processes.menu = {{"Z:\\opt\\meet\\meet", Processes::Offered::ToOpenThings},
                      {"Z:\\usr\\bin\\emulator", Processes::Offered::AsEmulator}};
    processes.add(58, "Z:\\opt\\meet\\meet", 51);
    processes.add(59, "Z:\\usr\\bin\\emulator", 51);
    system.desktop->foreground = 52;
    EXPECT_THAT(look_for(10), ElementsAre("started MANUAL:own"));
    // Java counts because a script in the game's folder started it; 54, the same program without
    // that parent, does not. What java starts in turn, 53 and 55, is left out.
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre(50, 51, 52, 59));
}

TEST_F(TrackerTest, AGameThatTheSystemBringsAlongIsMadeOfItsPrograms)
{
    tracker.set_library({game("ad", "Z:\\usr\\games", {"ad"}, GameSource::Manual)});
    system.processes->add(50, "Z:\\usr\\games\\ad");
    system.processes->add(51, "Z:\\usr\\lib\\ad\\engine", 50);
    system.processes->add(52, "C:\\windows\\services.exe", 50);
    // Of a page that the game opened: it leaves the browser, and lasts as long.
    system.processes->add(53, "Z:\\usr\\lib\\firefox\\crashhelper");
    system.processes->started_from[53] = "Z:\\usr\\games\\ad";
    EXPECT_THAT(tracker.processes_now("MANUAL:ad"), ElementsAre(50, 51));
}

TEST_F(TrackerTest, TwoPickedGamesMayShareAFolder)
{
    auto picked = [](const std::string& name) {
        return game(name, "C:\\Old Games", {name + ".sh"}, GameSource::Manual);
    };
    tracker.set_library({picked("a"), picked("b"), game("c", "C:\\Old Games\\c")});
    system.processes->add(50, "C:\\Old Games\\b.sh");
    system.processes->add(51, "C:\\Old Games\\data\\b", 50);
    system.processes->add(52, "C:\\Old Games\\c\\c", 50);
    EXPECT_THAT(tracker.processes_now("MANUAL:b"), ElementsAre(50, 51));
    // The folder of a listed game outweighs the parent: b started 52 too, but it lies in c's own
    // folder.
    EXPECT_THAT(tracker.processes_now("STEAM:c"), ElementsAre(52));
}

TEST_F(TrackerTest, WhatAPickedProgramStartsIsTheGameToo)
{
    auto own = game("own", "C:\\Users\\me\\Downloads", {"start.sh"}, GameSource::Manual);
    auto run = [&](ProcessId process, PcPath path, ProcessId parent = 0) {
        system.processes->add(process, "C:\\Users\\me\\Downloads\\" + path, parent);
    };
    tracker.set_library({own});
    run(50, "start.sh");
    run(51, "data\\game", 50);
    EXPECT_EQ(tracker.game_of(51), tracker.game("MANUAL:own")) << "before the next look";
    run(52, "firefox", 51);
    run(53, "plugin", 52);
    run(54, "editor");
    // One that turned into another program at once, and one that began before Pexlo and ended.
    run(60, "other\\game");
    system.processes->started_from[60] = "C:\\Users\\me\\Downloads\\start.sh";
    system.processes->started_from[61] = "C:\\Users\\me\\Downloads\\editor";
    run(61, "file");
    look();
    // Firefox is left out although the game started it from the same folder, and so is the plugin
    // below it.
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre(50, 51, 60));

    // A launcher ends when the game runs, and the launchers' lists are read every ten minutes.
    system.processes->end(50);
    // The parent no longer leads to the game, so 51 stays part of it only if the tracker remembers
    // that across the new library.
    system.processes->parents[51] = 1;
    tracker.set_library({own});
    system.desktop->foreground = 51;
    EXPECT_THAT(look_for(10), ElementsAre("started MANUAL:own"));
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre(51, 60));
    // This compares pointers: the remembered process must refer to the very object that the
    // library holds now.
    EXPECT_EQ(tracker.game_of(51), tracker.game("MANUAL:own"));
}

TEST_F(TrackerTest, AGameInAnothersWindowIsInFrontWithIt)
{
    tracker.set_library({game("foo", "C:\\Foo")});
    look();
    system.processes->add(50, "C:\\Foo\\foo.exe");
    system.processes->add(60, "C:\\windows\\explorer.exe");
    system.desktop->foreground = 60;
    // Running for long is not enough to be shown; the game must also be in front.
    EXPECT_THAT(look_for(20), ElementsAre());
    system.processes->hosts[50] = 60;
    EXPECT_THAT(look_for(20), ElementsAre("started STEAM:foo"));
}

TEST_F(TrackerTest, TheLatestOfSeveralGamesIsTheOneBeingPlayed)
{
    tracker.set_library({game("a", "C:\\A"), game("b", "C:\\B")});
    look();
    system.processes->add(50, "C:\\A\\a.exe");
    system.desktop->foreground = 50;
    look_for(20);
    system.processes->add(60, "C:\\B\\b.exe");
    EXPECT_EQ(tracker.current_game()->game->name, "a");
    system.desktop->foreground = 60;
    EXPECT_THAT(look_for(20), ElementsAre("started STEAM:b"));
    EXPECT_EQ(tracker.current_game()->game->name, "b");
    tracker.remove_game("STEAM:b");
    EXPECT_EQ(tracker.current_game()->game->name, "a");
    // The process of b still runs, but a removed game yields no event, not even an end.
    EXPECT_THAT(look_for(4), ElementsAre());
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre(50));
}

TEST_F(TrackerTest, WhoeverSignsInNextDoesNotInheritThePlay)
{
    tracker.set_library({game("foo", "C:\\Foo"), game("own", "C:\\Own", {}, GameSource::Manual)});
    system.processes->add(50, "C:\\Foo\\foo.exe");
    system.processes->add(60, "C:\\Own\\own.exe");
    system.desktop->foreground = 50;
    look();
    EXPECT_THAT(look_for(1000), ElementsAre("started STEAM:foo"));
    tracker.begin_anew(now);
    EXPECT_THAT(look_for(100), ElementsAre());
    EXPECT_THAT(tracker.all_game_pids(), ElementsAre(50));
    system.processes->running.clear();
    // Counted from the change of account at second 1000 to the last sight at 1100; the first 1000
    // seconds are dropped. The game was already shown, so no second start is told.
    EXPECT_THAT(look_for(20), ElementsAre("played STEAM:foo 100 100"));
}

TEST_F(TrackerTest, AGameThatNoLauncherListsIsFoundWhilePlayed)
{
    std::filesystem::create_directories(system.drives->to_native("C:\\Stuff\\Cool_Game_v1_2").value());
    ASSERT_TRUE(
        replace_file(system.drives->to_native("C:\\Stuff\\Cool_Game_v1_2\\UnityPlayer.dll").value(), ""));
    system.processes->add(50, "C:\\Stuff\\Cool_Game_v1_2\\game.exe");
    system.desktop->foreground = 50;
    look();
    EXPECT_THAT(look_for(200), ElementsAre()) << "not unless the user wants it";
    tracker.set_detect_outside(true);
    // The 200 seconds before detection was on do not help: it takes 90 looks of two seconds from
    // here, and the next one is the ninetieth.
    EXPECT_THAT(look_for(178), ElementsAre());
    auto found = tracker.scan(now += 2);
    ASSERT_EQ(found.size(), 1u);
    const auto& outside = std::get<OutsideGame>(found[0]);
    EXPECT_EQ(outside.name, "Cool Game");

    tracker.add_game(game("cool-game", outside.folder, {"game.exe"}, GameSource::Manual), outside.first_seen,
                     outside.active_secs, now);
    EXPECT_THAT(look_for(2), ElementsAre("started MANUAL:cool-game"));
    system.processes->end(50);
    // Detection first saw it at second 202, and it was last seen at 382.
    EXPECT_THAT(look_for(20), ElementsAre("played MANUAL:cool-game 180 180"))
        << "from when it was first seen";
}

}
