/*
 * Runs the start and stop commands against a fake PC with a real store, library and tracker. Most
 * tests set the tracker's games directly, start through launch_game, and compare what the fakes
 * recorded: programs started, addresses opened, processes asked or ended. The clock moves only
 * when a test moves it, which is how the tests step past the guard against double clicks. Later
 * tests put games on disk or into the store and let the library find them by a rescan.
 */
#include "library/play/play.h"

#include <thread>

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "core/app_state.h"
#include "library/launchers/test_pc.h"
#include "library/library.h"
#include "library/play/launcher_request.h"
#include "library/play/shop_build.h"
#include "library/tracker_access.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class PlayTest : public testing::Test {
protected:
    // The games go to the tracker directly, without a scan of launchers. C:\G\Inner lies inside
    // another game's folder and is empty at first; number 11 has a known program name but no file
    // yet.
    PlayTest()
    {
        core.app = std::make_shared<AppState>();
        http = make_fake_api(core);
        make_windows(core);
        EXPECT_TRUE(make_store(core));
        make_library(core);
        pc.file("C:\\G\\Game.exe", "");
        tracker_of(*core.library)
            .lock()
            ->set_library({
                {"10", "Steam game", "C:\\G", {}, GameSource::Steam},
                {"one", "GOG game", "C:\\G\\Inner", {}, GameSource::Gog},
                {"11", "Found game", "C:\\Found", {"found.exe"}, GameSource::Steam},
            });
    }

    // Empty for success, so a failed expectation shows the error itself, with its kind in front:
    // "said:..." or "rejected:400".
    static std::string text(const Result<>& result) { return result ? "" : result.error().text(); }
    // A program counts as running only once the tracker has seen it, hence the scan right after it
    // was added.
    void run_game(ProcessId process, const std::string& path)
    {
        pc.fake.processes->add(process, path);
        tracker_of(*core.library).lock()->scan(1);
    }

    // Stands first because `core` and `started` are made from it.
    TestPc pc;
    FakeShell shell;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    Core core{shell, pc.system, clock, "1", pc.root() / "data"};
    std::shared_ptr<FakeHttp> http;
    // A reference to the fake's own list, so it shows every later start.
    std::vector<std::string>& started = pc.fake.processes->started;
};

}

TEST_F(PlayTest, StartsGamesThroughTheirLauncherOrTheirProgram)
{
    EXPECT_EQ(text(launch_game(core, "STEAM:10")), "");
    // No command is registered for steam yet, so the address goes to the desktop and no program is
    // started.
    EXPECT_THAT(pc.fake.opener->opened.copy(), ElementsAre("steam://rungameid/10"));
    EXPECT_THAT(started, IsEmpty());

    // A launcher that lives on the PC itself registered its own program.
    pc.key("Software\\Classes\\steam\\shell\\open\\command", {{"", R"("C:\My Steam\steam.exe" -- "%1")"}});
    // Without this the second start of the same game would be taken for a double click and
    // swallowed.
    clock->advance(Seconds(10));
    EXPECT_EQ(text(launch_game(core, "STEAM:10")), "");
    // The quoted path with its blank stayed one part, and the address took the place of %1.
    EXPECT_THAT(started, ElementsAre("C:\\My Steam\\steam.exe -- steam://rungameid/10"));

    // GOG has no address here, so the game's own program is needed, and its folder is still empty.
    EXPECT_EQ(
        text(launch_game(core, "GOG:one")),
        "said:Pexlo cannot tell which file starts that game. Start it the way you used to - Pexlo counts it "
        "from there.");
    pc.file("C:\\G\\Inner\\Inner.exe", "");
    // Works without moving the clock: the failed start before it was forgotten.
    EXPECT_EQ(text(launch_game(core, "GOG:one")), "");
    EXPECT_EQ(started.back(), "C:\\G\\Inner\\Inner.exe");
}

TEST_F(PlayTest, StartsAGameOnceForADoubleClick)
{
    pc.file("C:\\G\\Inner\\Inner.exe", "");
    EXPECT_EQ(text(launch_game(core, "GOG:one")), "");
    // Also answers with success; only the count of started programs shows that it did nothing.
    EXPECT_EQ(text(launch_game(core, "GOG:one")), "");
    EXPECT_EQ(started.size(), 1);
    // It ended before anybody saw it: the user tries again.
    clock->advance(Seconds(10));
    EXPECT_EQ(text(launch_game(core, "GOG:one")), "");
    EXPECT_EQ(started.size(), 2);
}

TEST_F(PlayTest, StartsWhatWasFoundOutsideByItsOwnProgram)
{
    pc.file("C:\\Found\\Found.exe", "");
    // The store now says that this game was found outside. It has a Steam number, but no launcher
    // lists it, so its own program is started and no Steam address opened.
    ASSERT_TRUE(core.store->add_outside_game({"11", "Found game", "C:\\Found", {}, GameSource::Steam}, 1));
    EXPECT_EQ(text(launch_game(core, "STEAM:11")), "");
    EXPECT_THAT(started, ElementsAre("C:\\Found\\Found.exe"));
}

TEST_F(PlayTest, RefusesWhatItCannotStart)
{
    run_game(100, "C:\\G\\Game.exe");
    // One case for each refusal: running, unknown, a shop game that is not installed, and keys
    // that are empty or, with 201 characters, too long.
    const std::pair<std::string, const char*> cases[] = {
        {"STEAM:10", "said:It is running already."},
        {"STEAM:99", "said:Pexlo does not know where that game is installed."},
        {"MANUAL:pexlo-store-abc", "said:That game is not installed."},
        {"", "rejected:400"},
        {std::string(201, 'x'), "rejected:400"},
    };
    for (const auto& [key, expected] : cases)
        EXPECT_EQ(text(launch_game(core, key)), expected) << key;
    EXPECT_THAT(started, IsEmpty());
}

TEST_F(PlayTest, AsksAGameToCloseAndEndsItOnlyWhenForced)
{
    auto& processes = *pc.fake.processes;
    EXPECT_EQ(text(stop_game(core, "STEAM:10", false)), "said:That game is not running.");
    run_game(100, "C:\\G\\Game.exe");
    // Only process 100 has a window. It is asked to close through that and stays alive until the
    // forced stop.
    pc.fake.desktop->with_window = {100};
    EXPECT_EQ(text(stop_game(core, "STEAM:10", false)), "");
    EXPECT_THAT(pc.fake.desktop->asked_to_close, ElementsAre(100));
    EXPECT_THAT(processes.ended, IsEmpty());
    EXPECT_EQ(text(stop_game(core, "STEAM:10", true)), "");
    EXPECT_THAT(processes.ended, ElementsAre(100));

    // 101 has no window, so the request goes to the process itself. The list of ended ones still
    // holds just 100.
    run_game(101, "C:\\G\\Game.exe");
    EXPECT_EQ(text(stop_game(core, "STEAM:10", false)), "");
    EXPECT_THAT(processes.asked_to_end, ElementsAre(101));
    EXPECT_THAT(processes.ended, ElementsAre(100));
}

// The user picked a game in a folder that holds much else, such as the home or a folder for
// programs. A forced stop must then end the program named as the game and leave its neighbours
// alone, beside it and below it.
TEST_F(PlayTest, AGamePickedAmongOtherThingsIsOnlyItsOwnProgram)
{
    auto home = *pc.system.drives->to_windows(pc.system.folders->home());
    // Counts on through all folders, so no number comes twice: 101 to 103 for the first, 104 to
    // 106 for the second.
    ProcessId next = 100;
    for (const PcPath& folder : {home, PcPath(parent_folder(home)), join(home, "Apps"), PcPath("Z:\\opt"),
                                 PcPath("Z:\\tmp"), PcPath("C:\\users\\sam")}) {
        tracker_of(*core.library).lock()->set_library({{"own", "Own", folder, {"own"}, GameSource::Manual}});
        pc.fake.processes->running.clear();
        pc.fake.processes->ended.clear();
        run_game(++next, join(folder, "editor"));
        run_game(++next, join(folder, "tools\\compiler"));
        run_game(++next, join(folder, "own"));
        EXPECT_EQ(text(stop_game(core, "MANUAL:own", true)), "");
        // `next` is the number of the last one added, the game itself. Editor and compiler ran in
        // the same folder and must not appear.
        EXPECT_THAT(pc.fake.processes->ended, ElementsAre(next)) << folder;
    }
}

TEST_F(PlayTest, AGameFoundInTheHomeIsKnownByTheProgramThatWasPlayed)
{
    auto folder = join(*pc.system.drives->to_windows(pc.system.folders->home()), "Tidal");
    auto program = join(folder, "lib\\py3-linux-x86_64\\Tidal");
    // This folder is what makes Tidal a game; the program itself lies two folders further down.
    pc.folder(join(folder, "renpy"));
    pc.file(program, "");
    pc.fake.processes->add(100, program);
    pc.fake.desktop->foreground = 100;
    begin_library(core);
    // 95 steps of two seconds make 190, a little more than the three minutes needed. Each step
    // first waits until the tracker sleeps on the clock, or time would move on without it having
    // looked.
    for (int seconds = 0; seconds < 190; seconds += 2) {
        clock->await_sleepers(1);
        clock->advance(Seconds(2));
    }
    while (!core.library->game("MANUAL:tidal")) // it is added beside the tracker
        std::this_thread::yield();
    // The game has to outlast a new scan and still be tied to the process that was already
    // running.
    core.library->rescan();
    EXPECT_EQ(core.library->running_processes("MANUAL:tidal"), std::vector<ProcessId>{100});

    // Ended first, since a running game is not started again.
    pc.fake.processes->end(100);
    EXPECT_EQ(text(launch_game(core, "MANUAL:tidal")), "");
    EXPECT_THAT(started, ElementsAre(program));
}

TEST_F(PlayTest, AGameAddedByHandFollowsItsDiskToANewLetter)
{
    std::filesystem::create_directories(pc.root() / "disk" / "Own");
    auto folder = *pc.system.drives->to_windows(pc.root() / "disk" / "Own");
    ASSERT_TRUE(core.store->add_outside_game({"own", "Own", folder, {"own"}, GameSource::Manual}, 1));
    // The disk gets the letter E: only now, after the game was stored under the path it had
    // before.
    std::filesystem::create_directory_symlink("../disk", pc.root() / "dosdevices" / "e:");
    std::filesystem::last_write_time(pc.root() / "dosdevices", {}); // the file system's clock is coarse
    core.library->rescan();
    run_game(100, "E:\\Own\\own");
    // The refusal is the proof: the process under E: was counted as the game stored under the old
    // path.
    EXPECT_EQ(text(launch_game(core, "MANUAL:own")), "said:It is running already.");
}

// The same Steam number exists twice: installed by the launcher, and as a copy on D: in the store.
// Stopping must reach the copy that runs. Starting goes through Steam, because a game that a
// launcher lists is not treated as found outside, though the store has it as such.
TEST_F(PlayTest, ASecondCopyIsStoppedAndTheLaunchersIsStarted)
{
    std::string steamapps = "C:\\Program Files (x86)\\Steam\\steamapps\\";
    pc.folder(steamapps + "common\\Fern");
    pc.file(steamapps + "appmanifest_12.acf",
            R"("AppState" { "appid" "12" "name" "Fern" "StateFlags" "4" "installdir" "Fern" })");
    ASSERT_TRUE(core.store->add_outside_game({"12", "Fern", "D:\\Copy", {"fern.exe"}, GameSource::Steam}, 1));
    core.library->rescan();
    run_game(100, "D:\\Copy\\fern.exe");
    EXPECT_EQ(text(stop_game(core, "STEAM:12", true)), "");
    EXPECT_EQ(text(launch_game(core, "STEAM:12")), "");
    EXPECT_THAT(pc.fake.opener->opened.copy(), ElementsAre("steam://rungameid/12"));
}

// The system gives the number of an ended process to the next one that comes.
TEST_F(PlayTest, NeverEndsAnotherProgramUnderTheSameNumber)
{
    run_game(100, "C:\\G\\Game.exe");
    // No scan follows the exchange, so the tracker last saw 100 as the game. The stop has to
    // notice by itself that another program has the number now.
    pc.fake.processes->running.clear();
    pc.fake.processes->add(100, "C:\\Work\\letter.exe");
    EXPECT_EQ(text(stop_game(core, "STEAM:10", true)), "said:That game is not running.");
    EXPECT_THAT(pc.fake.processes->ended, IsEmpty());
}

TEST_F(PlayTest, PutsOnlyPlainNamesIntoALaunchersAddress)
{
    EXPECT_EQ(launcher_uri(GameSource::Epic, "Fern-1.2_x"),
              "com.epicgames.launcher://apps/Fern-1.2_x?action=launch&silent=true");
    EXPECT_EQ(launcher_uri(GameSource::Ubisoft, "77"), "uplay://launch/77/0");
    EXPECT_EQ(launcher_uri(GameSource::Ea, "a"), "origin2://game/launch/?offerIds=a");
    // A plain id, but a source without an address of its own; the ids below fail by their
    // characters or, with 121 of them, by their length.
    EXPECT_EQ(launcher_uri(GameSource::Gog, "1"), std::nullopt);
    for (const auto& id :
         {std::string(), std::string("a b"), std::string("a&b"), std::string("ä"), std::string(121, 'a')})
        EXPECT_EQ(launcher_uri(GameSource::Epic, id), std::nullopt) << id;
}

TEST_F(PlayTest, StartsShopBuildsInsideTheirFolderOnly)
{
    InstalledBuild build;
    build.path = "C:\\Shop\\Fern";
    build.exe = "bin/fern.exe";
    // One argument with a blank in it, not two; the fake only joins the parts with blanks for its
    // list.
    build.args = {"--full screen"};
    build.workdir = "data";
    pc.file("C:\\Shop\\Fern\\bin\\fern.exe", "");
    pc.folder("C:\\Shop\\Fern\\data");
    EXPECT_EQ(text(start_installed_build(pc.system, build)), "");
    EXPECT_THAT(started, ElementsAre("C:\\Shop\\Fern\\bin\\fern.exe --full screen"));

    auto elsewhere = "said:Something in the game's folder points somewhere else, so Pexlo did not start it.";
    std::filesystem::create_directory_symlink("/usr/bin",
                                              *pc.system.drives->to_native("C:\\Shop\\Fern") / "link");
    // Three ways out of the folder: up with "..", up again with both kinds of slashes mixed, and
    // through a link inside the folder. Each must be refused before anything starts.
    for (const auto* exe : {"../Other/other.exe", "bin/..\\..\\..\\Other\\other.exe", "link/env"}) {
        build.exe = exe;
        EXPECT_EQ(text(start_installed_build(pc.system, build)), elsewhere) << exe;
    }
    EXPECT_EQ(started.size(), 1);

    // The build's folder may itself be reached through a link. What counts is that the program
    // stays inside the place the link leads to.
    std::filesystem::create_directory_symlink("Fern", *pc.system.drives->to_native("C:\\Shop") / "Moved");
    build.path = "C:\\Shop\\Moved";
    build.exe = "bin/fern.exe";
    build.workdir.clear();
    EXPECT_EQ(text(start_installed_build(pc.system, build)), "");
}

}
