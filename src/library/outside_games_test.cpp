/*
 * Checks which programs in front are given as games, after how much play, and with what folder,
 * name and times. Tests lay files on a fake PC and then feed looks to one OutsideGames, which
 * keeps its candidates from look to look within a test. Time is only what the calls say it is, so
 * three minutes pass in a single call. The last test stands outside the fixture because it needs a
 * PC with a home folder.
 */
#include "library/outside_games.h"

#include <gmock/gmock.h>

#include "library/launchers/test_pc.h"

namespace pexlo {

namespace {

class OutsideGamesTest : public testing::Test {
protected:
    // The path is a PC path, which the fake drives turn into a real one. A failed ASSERT leaves
    // this helper only; the test that called it goes on and is marked as failed.
    void put(PcPath path, std::string content = "")
    {
        ASSERT_TRUE(replace_file(system.drives->to_native(path).value(), content));
    }
    // One look at second 1000, as process 50 and with the user there. The default of 180 seconds
    // is the whole three minutes, so one call is enough for a decision; 179 is not.
    std::optional<OutsideGame> played(PcPath program, std::int64_t seconds = 180)
    {
        return games.look_at(program, 50, 1000, seconds, true);
    }

    // Has to stand before `games`, which is built from it: members are made in the order of their
    // declaration.
    FakeSystem system;
    OutsideGames games{system.platform()};
};

}

// All programs are looked at by the same OutsideGames and as the same process; play is kept by
// path, so none inherits the seconds of another.
TEST_F(OutsideGamesTest, FilesAroundAProgramTellAGame)
{
    put("C:\\Eng\\Foo\\Binaries\\Win64\\Foo-Win64-Shipping.exe");
    put("C:\\Eng\\Bar\\Binaries\\Linux\\Bar.exe");
    put("C:\\Eng\\Bar\\data.win");
    put("C:\\Uni\\quiet place\\Quiet.exe");
    put("C:\\Uni\\quiet place\\Quiet_Data\\x");
    // game.pck lies in C:\Deep. From a\b\c that is three folders up and still found; from a\b\c\d
    // it is four up, and the program is no game.
    put("C:\\Deep\\a\\b\\c\\deep.exe");
    put("C:\\Deep\\a\\b\\c\\d\\deeper.exe");
    put("C:\\Deep\\game.pck");
    put("C:\\Native\\bin\\native");
    put("C:\\Native\\libsteam_api.so");
    put("C:\\Eng\\Baz\\Binaries\\Linux\\Baz-Linux-Shipping");
    put("C:\\Gog\\gameinfo");
    put("C:\\Gog\\game\\bin\\gog.x86_64");
    put("C:\\Rel\\Release\\rel.exe");
    put("C:\\Rel\\Release\\steam_api64.dll");
    // The next folders test the name. "linux (1)" and "1.0.4" say nothing, so the folder above
    // names the game: Tux, Otter Bay. Where that one is as empty, like Games or Many, the program
    // does: Fern, Moss. With Games above and a program called just "game", the version stays:
    // V1.2.
    put("C:\\Tux\\linux (1)\\game.x86_64");
    put("C:\\Tux\\linux (1)\\game.pck");
    put("C:\\Games\\linux\\fern.x86_64");
    put("C:\\Games\\linux\\fern.pck");
    put("C:\\Otter Bay\\1.0.4\\Build-1.0.4-linux.x86_64");
    put("C:\\Otter Bay\\1.0.4\\game.pck");
    put("C:\\Fern\\1.0\\linux\\game.x86_64");
    put("C:\\Fern\\1.0\\linux\\game.pck");
    put("C:\\Many\\[shop.com]\\moss.exe");
    put("C:\\Many\\[shop.com]\\game.pck");
    put("C:\\Games\\v1.2\\game.x86_64");
    put("C:\\Games\\v1.2\\game.pck");
    // A games folder is not itself a game, even with a Steam library lying loose in it; nor is
    // anything in the Windows folder, whatever lies beside it.
    put("C:\\Games\\loose.exe");
    put("C:\\Games\\steam_api.dll");
    put("C:\\Plain\\notes.exe");
    put("C:\\Windows\\game.exe");
    put("C:\\Windows\\game.pck");
    // Lies beside the files of a real game and is still not taken for one.
    put("C:\\Uni\\quiet place\\chrome.exe");

    struct Case {
        const char *program, *folder, *name;
    };
    for (auto [program, folder, name] : {
             Case{"C:\\Eng\\Foo\\Binaries\\Win64\\Foo-Win64-Shipping.exe", "C:\\Eng\\Foo", "Foo"},
             {"C:\\Eng\\Bar\\Binaries\\Linux\\Bar.exe", "C:\\Eng\\Bar", "Bar"},
             {"C:\\Uni\\quiet place\\Quiet.exe", "C:\\Uni\\quiet place", "Quiet Place"},
             {"C:\\Deep\\a\\b\\c\\deep.exe", "C:\\Deep", "Deep"},
             {"C:\\Deep\\a\\b\\c\\d\\deeper.exe", nullptr, nullptr},
             {"C:\\Native\\bin\\native", "C:\\Native", "Native"},
             {"C:\\Eng\\Baz\\Binaries\\Linux\\Baz-Linux-Shipping", "C:\\Eng\\Baz", "Baz"},
             {"C:\\Gog\\game\\bin\\gog.x86_64", "C:\\Gog", "Gog"},
             {"C:\\Rel\\Release\\rel.exe", "C:\\Rel", "Rel"},
             {"C:\\Tux\\linux (1)\\game.x86_64", "C:\\Tux\\linux (1)", "Tux"},
             {"C:\\Games\\linux\\fern.x86_64", "C:\\Games\\linux", "Fern"},
             {"C:\\Otter Bay\\1.0.4\\Build-1.0.4-linux.x86_64", "C:\\Otter Bay\\1.0.4", "Otter Bay"},
             {"C:\\Fern\\1.0\\linux\\game.x86_64", "C:\\Fern\\1.0\\linux", "Fern"},
             {"C:\\Many\\[shop.com]\\moss.exe", "C:\\Many\\[shop.com]", "Moss"},
             {"C:\\Games\\v1.2\\game.x86_64", "C:\\Games\\v1.2", "V1.2"},
             {"C:\\Games\\loose.exe", nullptr, nullptr},
             {"C:\\Plain\\notes.exe", nullptr, nullptr},
             {"C:\\Windows\\game.exe", nullptr, nullptr},
             {"C:\\Uni\\quiet place\\chrome.exe", nullptr, nullptr},
         }) {
        auto found = played(program);
        // A null folder in the table stands for a program that must not be given at all.
        ASSERT_EQ(found.has_value(), folder != nullptr) << program;
        if (found) {
            EXPECT_EQ(found->folder, folder);
            EXPECT_EQ(found->name, name);
        }
        // Another full three minutes change nothing, neither for a game already given nor for a
        // program already turned down.
        EXPECT_FALSE(played(program)) << "decided once";
    }
}

TEST_F(OutsideGamesTest, ThreeMinutesInFrontOfSomebody)
{
    put("C:\\Foo\\foo.exe");
    put("C:\\Foo\\steam_appid.txt", " 480\n");
    system.program_file->product_names["C:\\Foo\\foo.exe"] = "Unity Player";
    // One second short of three minutes. The next 100 seconds pass with nobody at the PC, so they
    // must not fill the gap.
    EXPECT_FALSE(played("C:\\Foo\\foo.exe", 179));
    EXPECT_FALSE(games.look_at("C:\\Foo\\foo.exe", 50, 1100, 100, false));
    auto found = played("c:/foo/foo.exe", 1);
    // Another spelling of the same path; the fake disk knows only the first.
    EXPECT_FALSE(found);
    put("C:\\Bar\\bar.exe");
    // The blank, the plus sign and the line end around the number must not keep it from being read
    // as 480.
    put("C:\\Bar\\steam_appid.txt", " +480\n");
    system.program_file->product_names["C:\\Bar\\bar.exe"] = "the bar game";
    found = played("C:\\Bar\\bar.exe");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->steam_app_id, 480u);
    EXPECT_EQ(found->name, "The Bar Game");
    EXPECT_EQ(found->first_seen, 1000);
    EXPECT_EQ(found->active_secs, 180);
}

// A run ends in two ways: the program comes back as another process (50, then 51), or the PC slept
// and the same process goes on. In both, 170 + 0 + 10 seconds add up to the three minutes, but the
// game given tells of the second run only: first seen at 20'000, 10 seconds active.
TEST_F(OutsideGamesTest, HoursBetweenTwoRunsAreNotPlayed)
{
    for (bool pc_slept : {false, true}) {
        PcPath program = pc_slept ? "C:\\Bar\\bar.exe" : "C:\\Foo\\foo.exe";
        put(program);
        put(join(parent_folder(program), "data.win"));
        EXPECT_FALSE(games.look_at(program, 50, 1000, 170, true));
        if (pc_slept)
            games.end_runs();
        ProcessId next = pc_slept ? 50 : 51;
        // A look with no seconds opens the new run without adding play, so 170 is still too
        // little.
        EXPECT_FALSE(games.look_at(program, next, 20'000, 0, true));
        auto found = games.look_at(program, next, 20'010, 10, true);
        ASSERT_TRUE(found) << "three minutes in all";
        EXPECT_EQ(found->first_seen, 20'000);
        EXPECT_EQ(found->active_secs, 10);
    }
}

// A game's file that was downloaded straight into the home must not turn the home into a game and
// every tool below it into its program. A folder inside the home with such a file of its own still
// counts.
TEST(OutsideGames, TheHomeIsNoGamesFolder)
{
    TestPc pc;
    auto home = *pc.system.drives->to_windows(pc.system.folders->home());
    pc.file(join(home, "download.pck"), "");
    pc.file(join(home, "Fern\\fern.pck"), "");
    OutsideGames games(pc.system);
    EXPECT_FALSE(games.look_at(join(home, "tools\\editor"), 50, 1000, 180, true));
    EXPECT_TRUE(games.look_at(join(home, "Fern\\fern"), 51, 1000, 180, true));
}

}
