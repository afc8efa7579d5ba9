// The library as it runs: its loop, its commands and its database together, on a PC made of values.
#include "library/library.h"

#include <thread>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/files.h"
#include "core/app_state.h"
#include "library/tracker_access.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// One run of the program.
struct Program {
    // The system comes from outside and is shared by all runs of a test, so processes and files
    // outlive a Program. Only the data folder and the clock are its own.
    Program(const FakeSystem& system, std::shared_ptr<ManualClock> the_clock, Path data)
        : clock(std::move(the_clock)), core(shell, system.platform(), clock, "1", std::move(data))
    {
        core.app = std::make_shared<AppState>();
        http = make_fake_api(core);
        make_windows(core);
        EXPECT_TRUE(make_store(core));
        make_library(core);
        add_library_commands(commands);
    }

    void begin()
    {
        // The loop works beside the test. Waiting until it sleeps on the clock means that its
        // first work is done when the test goes on.
        begin_library(core);
        clock->await_sleepers(1);
    }
    void pass_time(int seconds)
    {
        // Time passes in steps of two seconds, and the loop is awaited after each, so that no pass
        // is skipped. An odd number is rounded up: 5 takes three steps and passes 6 seconds.
        for (int passed = 0; passed < seconds; passed += 2) {
            clock->advance(Seconds(2));
            clock->await_sleepers(1);
        }
    }
    // The answer's JSON, or the failure's text behind a '!'.
    std::string call(std::string_view command, std::string_view arguments = "{}")
    {
        auto parsed = parse_json(arguments).value();
        auto answer = commands.find(command)->run({command, core, nullptr, parsed});
        // A command's error is itself a JSON string. It is unpacked here, so that tests can
        // compare with plain text such as "!rejected:400".
        return answer ? *answer : "!" + from_json<std::string>(answer.error()).value();
    }

    // Core is built from the shell and the clock and must be declared after them.
    FakeShell shell;
    std::shared_ptr<ManualClock> clock;
    Core core;
    std::shared_ptr<FakeHttp> http;
    Commands commands;
};

// Holds one PC and one current run of the program on it. A test can replace the run, while the PC
// with its processes stays as it is.
class LibraryTest : public testing::Test {
protected:
    // Adds a game of no launcher to the history and its program to the PC.
    void add_game(std::string name, PcPath file)
    {
        ASSERT_TRUE(replace_file(system.drives->to_native(file).value(), ""));
        // The name serves as the id, too, so "foo" gets the key MANUAL:foo.
        ScannedGame game{
            name, name, PcPath(parent_folder(file)), {to_lower(file_name(file))}, GameSource::Manual};
        // This writes to the store alone. The tracker learns of the game when the launchers are
        // next scanned, so tests that play it add it before begin().
        ASSERT_TRUE(program->core.store->add_outside_game(game, 1).value());
    }
    void play(ProcessId process, PcPath file)
    {
        system.processes->add(process, std::move(file));
        // Being in front is what makes it a play: a process that only runs leaves no session.
        system.desktop->foreground = process;
    }
    // Pexlo ends in the middle of everything: what is on the disk right now is all that the next run finds.
    void crash_and_restart(Seconds away)
    {
        auto next = data / ("after" + std::to_string(++crashes));
        // Copied while the old run is still alive. What that one writes as it is taken down goes
        // to its own folder, and the next run does not see it.
        std::filesystem::copy(program->core.data_folder, next);
        program.reset();
        // The new clock starts where the old one stood plus the time away, so the database sees
        // one continuous time across the runs.
        clock = std::make_shared<ManualClock>(clock->unix_seconds() + away.count());
        program = std::make_unique<Program>(system, clock, next);
        program->begin();
    }
    // By the game that runs, in seconds.
    std::int64_t played_so_far()
    {
        // Looks at the first open session only, which is enough for tests that run one game at a
        // time. Without any it is 0.
        auto open = tracker_of(*program->core.library).lock()->open_sessions();
        return open.empty() ? 0 : open.front().active_secs;
    }
    std::vector<SessionRow> sessions(std::string_view key)
    {
        // The latest session comes first, and the tests count on that when they take [0].
        return program->core.store->game_sessions(key, 100).value();
    }

    FakeSystem system;
    TemporaryFolder data;
    int crashes = 0;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    // Declared last and so destroyed first: its loop must be gone before the PC and the folder
    // that it uses.
    std::unique_ptr<Program> program = std::make_unique<Program>(system, clock, data / "first");
};

}

TEST_F(LibraryTest, AGameIsShownWhileItRunsAndKeptOnce)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    int told = 0, recorded = 0;
    program->core.app->playing_changed.listen([&] { ++told; });
    program->core.library->session_recorded.listen([&] { ++recorded; });
    program->begin();
    // The signal comes once at the start without any new play, so later counts begin at 1 and not
    // at 0.
    EXPECT_EQ(recorded, 1) << "whatever the last run left";
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(12);
    auto playing = program->core.app->playing.copy();
    ASSERT_TRUE(playing);
    EXPECT_EQ(playing->key, "MANUAL:foo");
    EXPECT_EQ(told, 1);
    // Empties the list of events, so that the next check covers steady play alone: 100 seconds of
    // it must tell the page nothing.
    program->shell.take_events();

    program->pass_time(100);
    EXPECT_THAT(program->shell.take_events(), IsEmpty());
    system.processes->end(50);
    // The end is not taken as such in the very moment in which the process goes. The tests give
    // the tracker 24 seconds to settle it.
    program->pass_time(24);
    EXPECT_EQ(program->core.app->playing.copy(), std::nullopt);
    EXPECT_THAT(sessions("MANUAL:foo"), SizeIs(1));
    EXPECT_EQ(program->core.app->sync.copy().pending, 1);
    EXPECT_EQ(program->core.store->game("MANUAL:foo").value()->prompt_state, "pending");
    EXPECT_EQ(told, 2);
    EXPECT_EQ(recorded, 2);
    // Counted since the events were last taken, so both belong to the end: one message each, not
    // one for each pass.
    EXPECT_EQ(program->shell.count("library:changed"), 1u);
    EXPECT_EQ(program->shell.count("app:changed"), 1u);
}

TEST_F(LibraryTest, ACrashNeitherLosesNorRepeatsAPlay)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(130);

    // The game goes on while Pexlo is away: one session, from its first start.
    crash_and_restart(Seconds(100));
    program->pass_time(10);
    EXPECT_TRUE(program->core.app->playing.copy());
    program->pass_time(100);
    system.processes->end(50);
    program->pass_time(24);
    ASSERT_THAT(sessions("MANUAL:foo"), SizeIs(1));
    auto first = sessions("MANUAL:foo")[0];
    // 130 + 100 + 10 + 100 seconds are 340, which is 5 whole minutes. Without the 100 seconds away
    // it would be 4, so the gap counts when the same process is still there afterwards.
    EXPECT_EQ(first.minutes, 5);

    // A crash right after the end brings nothing back.
    crash_and_restart(Seconds(10));
    program->pass_time(30);
    // Compares the whole row, so the session may neither be doubled nor changed by the restart.
    EXPECT_THAT(sessions("MANUAL:foo"), ElementsAre(first));

    // Away for longer than a restart takes: what was known is kept as it was.
    play(51, "C:\\Foo\\foo.exe");
    program->pass_time(130);
    // The process ends before the copy is made, but no pass has noticed it. The next run finds an
    // open session without its process.
    system.processes->end(51);
    crash_and_restart(Seconds(1000));
    ASSERT_THAT(sessions("MANUAL:foo"), SizeIs(2));
    // Up to 130 seconds were played. What the disk knows may lag behind that, so one minute is
    // accepted as well as two, but the 1000 seconds away must not be in it.
    EXPECT_THAT(sessions("MANUAL:foo")[0].minutes, testing::AllOf(testing::Ge(1), testing::Le(2)));
    // The session that the last start closed must not be closed and stored again by this one.
    crash_and_restart(Seconds(1));
    EXPECT_THAT(sessions("MANUAL:foo"), SizeIs(2));
}

TEST_F(LibraryTest, WhatWasNeverInFrontIsNoPlayAfterAShutdownEither)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    // Not play(), which would bring the program to the front. That is the whole point here: it
    // runs for 130 seconds unseen.
    system.processes->add(50, "C:\\Foo\\foo.exe");
    program->pass_time(130);
    system.processes->end(50);
    crash_and_restart(Seconds(1000));
    // The restart closes what was left open, and it has to apply the same rule as an ordinary end.
    EXPECT_THAT(sessions("MANUAL:foo"), IsEmpty());
}

TEST_F(LibraryTest, APlayThatCouldNotBeWrittenIsWrittenLater)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    auto disk = Database::open(program->core.data_folder / "pexlo.db").value();
    // Makes each insert into the sessions fail while the other tables can still be written. It
    // uses a connection of its own, so the program under test knows nothing of it.
    ASSERT_TRUE(disk.run_script("CREATE TRIGGER disk_is_full BEFORE INSERT ON sessions "
                                "BEGIN SELECT RAISE(ABORT, 'disk is full'); END"));
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(100);
    system.processes->end(50);
    // Long enough for the end to be settled and the write to fail. The session must be kept in the
    // meantime.
    program->pass_time(100);
    EXPECT_THAT(sessions("MANUAL:foo"), IsEmpty());
    ASSERT_TRUE(disk.run_script("DROP TRIGGER disk_is_full"));
    program->pass_time(100);
    // Exactly one: the failed attempts left nothing behind, and the later one is not repeated.
    ASSERT_THAT(sessions("MANUAL:foo"), SizeIs(1));
    EXPECT_EQ(program->core.app->sync.copy().pending, 1);
}

TEST_F(LibraryTest, APlayThatWasTooShortDoesNotComeBackAfterACrash)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(6);
    // Nothing is in front from here on, so the play stays at the few seconds before, however long
    // the process runs.
    system.desktop->foreground = std::nullopt;
    program->pass_time(120);
    // The open session is on the disk by now. Dropping it at the end must reach the disk, too, or
    // the restart would find it and make a play of it.
    EXPECT_THAT(program->core.store->open_sessions().value(), SizeIs(1));
    system.processes->end(50);
    program->pass_time(24);
    crash_and_restart(Seconds(1000));
    EXPECT_THAT(sessions("MANUAL:foo"), IsEmpty());
}

TEST_F(LibraryTest, AQuietEndIsNoEndForTheGame)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(20);
    // Taken before the run ends, since the path belongs to its Core.
    auto folder = program->core.data_folder;
    // Unlike in crash_and_restart the folder is not copied, so the next run finds what an orderly
    // end has written. The old run must be gone before the new one opens the same database.
    program.reset();
    clock = std::make_shared<ManualClock>(clock->unix_seconds() + 30);
    program = std::make_unique<Program>(system, clock, folder);
    program->begin();
    program->pass_time(60);
    system.processes->end(50);
    program->pass_time(24);
    ASSERT_THAT(sessions("MANUAL:foo"), SizeIs(1));
    // 20 + 30 + 60 seconds are 110, one whole minute, and they make one session and not two.
    EXPECT_EQ(sessions("MANUAL:foo")[0].minutes, 1);
}

TEST_F(LibraryTest, AForgottenGameIsNoLongerPlayed)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(100);
    int told = 0;
    program->core.app->playing_changed.listen([&] { ++told; });
    // A command without a result answers with JSON's null.
    EXPECT_EQ(program->call("game_forget", R"({"key":"MANUAL:foo"})"), "null");
    // No time has passed since the call: forget_game itself clears what is shown and does not wait
    // for the tracker's next pass.
    EXPECT_EQ(program->core.app->playing.copy(), std::nullopt);
    EXPECT_EQ(told, 1);
    program->pass_time(20);
    // The scan reads the list anew, and the game must not come back with it although its process
    // still runs.
    program->core.library->rescan();
    program->pass_time(20);
    EXPECT_EQ(program->core.app->playing.copy(), std::nullopt);
    EXPECT_EQ(program->call("library_local"), "[]");
    // The ignored list also binds what is added by hand, so the user has to take the game off it
    // first.
    EXPECT_EQ(program->call("game_add_manual", R"({"path":"C:\\Foo\\foo.exe","name":"Foo"})"),
              "!said:You said that one is not a game. Take it off that list first.");
}

TEST_F(LibraryTest, ALaunchersGameIsNotFoundASecondTime)
{
    program->begin();
    // Two rounds with the same course. The first game is taken over from the launcher with its
    // play so far; the second is forgotten while it runs and must leave nothing.
    for (bool ignored : {false, true}) {
        std::string id = ignored ? "2" : "1";
        auto folder = "C:\\Foo " + id, key = "GOG:" + id;
        // The launcher's folder may lie further up than the one with the game's files.
        auto file = folder + (ignored ? "\\Foo 2\\Binaries\\Win64\\foo.exe" : "\\foo.exe");
        ASSERT_TRUE(replace_file(system.drives->to_native(folder + "\\data.win").value(), ""));
        ASSERT_TRUE(replace_file(system.drives->to_native(file).value(), ""));
        ProcessId process = ignored ? 51 : 50;
        play(process, file);
        // The registry does not list the game yet, so for these 100 seconds it is a program that
        // no launcher knows.
        program->pass_time(100);
        // Installed since the last scan, and played at once.
        auto entry = "software\\gog.com\\games\\" + id;
        system.registry->texts[entry + "\\gamename"] = "Foo";
        system.registry->texts[entry + "\\path"] = folder;
        if (ignored) {
            // Brings the game into the library first, so that it can be forgotten under the
            // launcher's key.
            program->core.library->rescan();
            EXPECT_EQ(program->call("game_forget", R"({"key":")" + key + "\"}"), "null");
        }
        program->pass_time(100);
        // Both stretches together are 200 seconds. A value of 180 is reached only once the first
        // 100 have been carried over to the launcher's game. The clock stands still here, so the
        // loop waits for the other thread and adds no play.
        while (!ignored && played_so_far() < 180) // the launchers are read beside the tracker
            std::this_thread::yield();
        system.processes->end(process);
        program->pass_time(24);
        // The key that it would have had as a found game, made from the folder's name.
        EXPECT_EQ(program->core.store->game("MANUAL:foo-" + id).value(), std::nullopt);
        if (ignored)
            EXPECT_THAT(sessions(key), IsEmpty());
        else
            ASSERT_THAT(sessions(key), SizeIs(1));
    }
    // 200 seconds are 3 whole minutes; counted from the launcher's scan they would be 1.
    EXPECT_EQ(sessions("GOG:1")[0].minutes, 3) << "from when it was first seen";
}

TEST_F(LibraryTest, ARemovedProgramHidesNoGameAroundIt)
{
    program->begin();
    for (auto file : {"C:\\Disk\\loose.exe", "C:\\Disk\\Other\\other.exe", "C:\\Disk\\Other\\data.win"})
        ASSERT_TRUE(replace_file(system.drives->to_native(file).value(), ""));
    // Adding and forgetting puts loose.exe on the ignored list, with C:\Disk around it. That
    // folder also holds the other game, which must stay free.
    EXPECT_EQ(program->call("game_add_manual", R"({"path":"C:\\Disk\\loose.exe","name":"Loose"})"), "null");
    EXPECT_EQ(program->call("game_forget", R"({"key":"MANUAL:loose"})"), "null");
    // What belongs to it lies in a folder of its name.
    auto own = "C:\\Disk\\Loose\\Binaries\\Win64\\Loose-Win64-Shipping.exe";
    ASSERT_TRUE(replace_file(system.drives->to_native(own).value(), ""));
    play(51, own);
    // is_ignored joins the folder with the program's stem, so C:\Disk\Loose\Binaries\Win64 counts
    // as part of loose.exe, while C:\Disk\Other does not.
    EXPECT_TRUE(program->core.library->is_removed(51));
    program->pass_time(200);
    system.processes->end(51);
    play(50, "C:\\Disk\\Other\\other.exe");
    EXPECT_FALSE(program->core.library->is_removed(50));
    program->pass_time(200);
    // The clock stands still while this waits. The game is added by another thread, which passes
    // of the tracker do not wait for.
    while (!program->core.store->game("MANUAL:other").value()) // found beside the tracker
        std::this_thread::yield();
    // Only the other game: the 200 seconds of the removed one's engine brought nothing into the
    // library.
    EXPECT_THAT(program->core.store->library_games().value(), SizeIs(1));

    // A game that was found covers what lies further down in it.
    EXPECT_EQ(program->call("game_forget", R"({"key":"MANUAL:other"})"), "null");
    play(54, "C:\\Disk\\Other\\Binaries\\Win64\\engine.exe");
    EXPECT_TRUE(program->core.library->is_removed(54));

    // In a folder for several games it is known by its file alone.
    ASSERT_TRUE(replace_file(system.drives->to_native("C:\\Games\\one.exe").value(), ""));
    EXPECT_EQ(program->call("game_add_manual", R"({"path":"C:\\Games\\one.exe","name":"One"})"), "null");
    EXPECT_EQ(program->call("game_forget", R"({"key":"MANUAL:one"})"), "null");
    play(52, "C:\\Games\\one.exe");
    play(53, "C:\\Games\\two.exe");
    EXPECT_TRUE(program->core.library->is_removed(52));
    EXPECT_FALSE(program->core.library->is_removed(53));
    add_game("play", "C:\\Games\\play.sh");
    EXPECT_EQ(program->call("game_forget", R"({"key":"MANUAL:play"})"), "null");
    // The same process as above gets the opposite answer. A script's file name says nothing about
    // the program it starts, so is_ignored then takes each program in that folder for the removed
    // one.
    EXPECT_TRUE(program->core.library->is_removed(53)) << "the script may have started it";
}

TEST_F(LibraryTest, GamesAddedByHand)
{
    program->begin();
    ASSERT_TRUE(replace_file(system.drives->to_native("C:\\Users\\me\\Downloads\\My Game.EXE").value(), ""));
    struct Case {
        const char *arguments, *answer;
    };
    for (auto [arguments, answer] : {
             // The first element names its type, from which the list's type is deduced; the others
             // can then be bare braces. In these raw strings \t is JSON's escape, so the command
             // receives a real tab.
             Case{R"({"path":"C:\\gone.exe","name":"Gone"})", "!said:That is not a program on this PC."},
             {R"({"path":"C:\\Users\\me","name":"Folder"})", "!said:That is not a program on this PC."},
             {R"({"path":"C:\\Users\\me\\Downloads\\My Game.EXE","name":" \t"})",
              "!said:Give the game a name."},
             {R"({"path":"C:\\Users\\me\\Downloads\\My Game.EXE","name":"!?"})",
              "!said:Give the game a name with letters or digits in it."},
             {R"({"path":"C:\\Users\\me\\Downloads\\My Game.EXE","name":" My \t Game! "})", "null"},
         })
        EXPECT_EQ(program->call("game_add_manual", arguments), answer) << arguments;
    // The key comes from the slug of the name, without the '!'. The name itself keeps it and has
    // its white space reduced to single blanks.
    EXPECT_THAT(program->call("library_local"), HasSubstr(R"("key":"MANUAL:my-game","source":"MANUAL")"));
    EXPECT_THAT(program->call("library_local"), HasSubstr(R"("name":"My Game!")"));

    // Downloads holds more than this game.
    play(50, "C:\\Users\\me\\Downloads\\pexlo.exe");
    // Written in lower case here and as "My Game.EXE" above: the tracker must match the name
    // whatever its case.
    play(51, "C:\\Users\\me\\Downloads\\my game.exe");
    program->pass_time(4);
    // Both processes run from the same folder, so the file's name alone decides between them.
    EXPECT_THAT(tracker_of(*program->core.library).lock()->all_game_pids(), ElementsAre(51));
}

TEST_F(LibraryTest, HoursFromBeforePexlo)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    struct Case {
        const char *hours, *answer;
        std::int64_t minutes;
    };
    // Hours become minutes rounded to the nearest: 0.0083 hours are 0.498 minutes and give 0,
    // 0.0084 are 0.504 and give 1. The refused values must leave the last accepted one in place,
    // hence 600,000 three times.
    for (auto [hours, answer, minutes] : {Case{"1.5", "null", 90},
                                          {"0.0083", "null", 0},
                                          {"0.0084", "null", 1},
                                          {"10000", "null", 600'000},
                                          {"10000.1", "!rejected:400", 600'000},
                                          {"-1", "!rejected:400", 600'000}}) {
        EXPECT_EQ(program->call("game_set_earlier_hours",
                                fmt::format(R"({{"key":"MANUAL:foo","hours":{}}})", hours)),
                  answer);
        EXPECT_EQ(program->core.store->game("MANUAL:foo").value()->earlier_minutes, minutes) << hours;
    }
    // The format pads an empty text with x to 161 characters, a key that is refused for its
    // length.
    EXPECT_EQ(program->call("game_set_earlier_hours", fmt::format(R"({{"key":"{:x>161}","hours":1}})", "")),
              "!rejected:400");
}

TEST_F(LibraryTest, WhoMaySeeAGame)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    program->begin();
    int told = 0;
    program->core.app->playing_changed.listen([&] { ++told; });
    EXPECT_EQ(program->call("activity_show", R"({"key":"MANUAL:foo","on":true})"), "null");
    EXPECT_EQ(told, 1) << "it may run unnoticed";
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(12);
    // Starts the count anew, since the game's start was told, too.
    told = 0;
    EXPECT_EQ(program->call("activity_show", R"({"key":"MANUAL:bar","on":false})"),
              "!said:That game is not on the list.");
    EXPECT_EQ(program->call("activity_show", R"({"key":"MANUAL:foo","on":false})"), "null");
    // One for two calls: the refused one, for a game that is not there, must not tell anybody.
    EXPECT_EQ(told, 1);
    EXPECT_FALSE(program->core.store->show_playing("MANUAL:foo"));
    auto state = from_json<ActivityState>(program->call("activity_state")).value();
    // Hiding concerns what others see. The user's own page goes on showing the game as played.
    EXPECT_EQ(state.playing->key, "MANUAL:foo");
    ASSERT_THAT(state.history, SizeIs(1));
    EXPECT_FALSE(state.history[0].showPlaying);
}

TEST_F(LibraryTest, AGameCanBeHiddenWhileItIsPlayedForTheFirstTime)
{
    ASSERT_TRUE(replace_file(system.drives->to_native("C:\\Foo\\foo.exe").value(), ""));
    system.registry->texts["software\\gog.com\\games\\1\\gamename"] = "Foo";
    system.registry->texts["software\\gog.com\\games\\1\\path"] = "C:\\Foo";
    // Before begin(), so that the game is in the store when the first pass sees its process.
    program->core.library->rescan();
    program->begin();
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(12);
    // The first round reads the state as it is by default and then hides the game; the second must
    // see it hidden. The history has to list the game already, although no session of it has
    // ended.
    for (bool shown : {true, false}) {
        auto state = from_json<ActivityState>(program->call("activity_state")).value();
        ASSERT_THAT(state.history, SizeIs(1));
        EXPECT_EQ(state.history[0].source, "GOG");
        EXPECT_EQ(state.history[0].showPlaying, shown);
        EXPECT_EQ(program->call("activity_show", R"({"key":"GOG:1","on":false})"), "null");
    }
}

TEST_F(LibraryTest, WhatTheServiceAcceptsShowsAtOnce)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    // The slash in the slug shows whether it is escaped: unescaped it would split the request's
    // path in two.
    ASSERT_TRUE(program->core.store->set_lookup("MANUAL:foo", GameCard{.slug = "a/b", .title = "Foo"}, 1));
    program->http->answer("PUT /app/games/a%2Fb/rating", "");
    // Refused on this PC. Ten is the highest rating that goes through.
    EXPECT_EQ(program->call("rate_game", R"({"slug":"a/b","value":11})"), "!rejected:400");
    EXPECT_EQ(program->call("rate_game", R"({"slug":"","value":5})"), "!rejected:400");
    EXPECT_EQ(program->call("rate_game", R"({"slug":"a/b","value":10})"), "null");
    EXPECT_EQ(program->http->await("PUT /app/games/a%2Fb/rating").body(), json({{"value", 10}}));
    // The stored card is changed without being fetched again.
    EXPECT_EQ(program->core.store->game("MANUAL:foo").value()->card->yourRating, 10);
    // One event for three calls, as the two refused ones changed nothing.
    EXPECT_EQ(program->shell.count("library:changed"), 1u);

    program->http->answer("PUT /app/games/a%2Fb/status", "", 409);
    EXPECT_EQ(program->call("set_status", R"({"slug":"a/b","status":"PLAYED"})"), "!rejected:409");
    // The service said no, so the card must not claim the status.
    EXPECT_EQ(program->core.store->game("MANUAL:foo").value()->card->status, std::nullopt);
}

TEST_F(LibraryTest, SearchesAreSentWhenTheyCanFindSomething)
{
    program->http->answer("GET /app/games/search", R"({"items":[{"slug":"a","title":"A"}]})");
    EXPECT_EQ(program->call("search_games", R"({"query":" \u00a0 "})"), "[]");
    EXPECT_EQ(program->call("search_games", fmt::format(R"({{"query":"{:x>101}"}})", "")), "[]");
    // Neither the blank query nor the one of 101 characters may reach the service.
    EXPECT_THAT(program->http->take_all(), IsEmpty());
    EXPECT_THAT(program->call("search_games", R"({"query":" a b "})"), HasSubstr(R"("slug":"a")"));
    EXPECT_EQ(program->http->await("GET /app/games/search").query, "q=a+b");
}

TEST_F(LibraryTest, AGamesPageNeedsNoService)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    auto game = std::make_shared<const ScannedGame>(ScannedGame{"foo", "foo", "", {}, GameSource::Manual});
    // The same game from another launcher. The two keys are joined only by the slug that their
    // cards share further down.
    auto other = std::make_shared<const ScannedGame>(ScannedGame{"7", "Foo", "", {}, GameSource::Steam});
    for (int i = 0; i < 6; ++i) {
        // The sessions of the two alternate, 500 seconds apart and a minute long each, so that a
        // merged list can be told from two lists put one after the other.
        ASSERT_TRUE(program->core.store->record_session({game, i * 1000, i * 1000 + 60, 60}));
        ASSERT_TRUE(program->core.store->record_session({other, i * 1000 + 500, i * 1000 + 560, 60}));
    }
    auto detail = [&](const char* arguments) { return program->call("game_detail", arguments); };
    EXPECT_EQ(detail("{}"), "!rejected:404");
    // There is no card yet, so the title can only be the stored name.
    EXPECT_EQ(from_json<GameDetail>(detail(R"({"key":"MANUAL:foo"})")).value().title, "foo");

    for (const auto* key : {"MANUAL:foo", "STEAM:7"})
        ASSERT_TRUE(program->core.store->set_lookup(
            key, GameCard{.slug = "foo", .title = "The Foo", .minutes = 759}, 1));
    program->http->answer("GET /app/games/foo", "", 503);
    auto both = from_json<GameDetail>(detail(R"({"slug":"foo","key":"STEAM:7"})")).value();
    EXPECT_EQ(both.title, "The Foo");
    // Six sessions of one minute for each of the two games. The 759 minutes are the card's own
    // number and are not added to them.
    EXPECT_EQ(both.minutesHere, 12);
    EXPECT_EQ(both.minutesOnPexlo, 759);
    // Of the twelve sessions the page gets the latest eight.
    ASSERT_THAT(both.sessions, SizeIs(8));
    // 5500 seconds after the epoch, the last start of the Steam game. The next, at 5000, is the
    // other game's.
    EXPECT_EQ(both.sessions[0].startedAt, "1970-01-01T01:31:40Z");
    EXPECT_EQ(both.sessions[1].startedAt, "1970-01-01T01:23:20Z");
    program->http->answer("GET /app/games/bar", "", 503);
    // No game on this PC has that slug, so there is nothing to fall back on when the service
    // fails.
    EXPECT_EQ(detail(R"({"slug":"bar"})"), "!offline");
}

TEST_F(LibraryTest, ATasteThatMayNotBeSeenSignsNobodyOut)
{
    program->http->answer("GET /games/a%20b/dna", R"({"state":"BUILDING"})");
    // The service left out the traits, the risks and the fit; the page gets them as empty values.
    EXPECT_EQ(program->call("game_dna", R"({"slug":"a b"})"),
              R"({"state":"BUILDING","traits":[],"risks":[],"fit":null})");
    EXPECT_EQ(program->http->await("GET /games/a%20b/dna").query, "lang=en");
    program->http->answer("GET /users/me/dna", "", 401);
    // A 401 would otherwise read as an ended sign-in. It is passed on as 403, and the token must
    // still be there at the end.
    EXPECT_EQ(program->call("dna_mine"), "!rejected:403");
    program->http->answer("GET /users/me/dna", "[]");
    // A list where an object belongs counts as a faulty answer of the service.
    EXPECT_EQ(program->call("dna_mine"), "!rejected:502");
    EXPECT_TRUE(program->core.api->has_token());
}

TEST_F(LibraryTest, SigningOutEmptiesTheHistory)
{
    add_game("foo", "C:\\Foo\\foo.exe");
    auto game = std::make_shared<const ScannedGame>(ScannedGame{"foo", "foo", "", {}, GameSource::Manual});
    // A finished session besides the running one, so that both kinds have to go.
    ASSERT_TRUE(program->core.store->record_session({game, 0, 60, 60}));
    program->begin();
    play(50, "C:\\Foo\\foo.exe");
    program->pass_time(100);
    EXPECT_TRUE(program->core.app->playing.copy());

    // Reaches forget_account through the signed_out signal that make_library listens to, within
    // this call. The next line therefore needs no time to pass.
    program->core.sign_out(SignOut::ByPerson);
    EXPECT_EQ(program->core.app->playing.copy(), std::nullopt);
    // The game runs on past the sign-out and then ends. Neither it nor a session of it may turn up
    // in the emptied history.
    program->pass_time(100);
    system.processes->end(50);
    program->pass_time(24);
    EXPECT_EQ(program->call("library_local"), "[]");
    EXPECT_EQ(program->core.app->sync.copy().pending, 0);
}

}
