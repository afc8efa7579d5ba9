/*
 * Checks the two choices made in a game's folder: the program to start and the program that lends
 * its icon. The first runs through a table of folders, the second through one folder whose files
 * differ in size and depth. The fake icon is the path of the program asked for, so the test can
 * read the choice out of the data address.
 */
#include "library/play/game_program.h"

#include <gmock/gmock.h>

#include "library/launchers/test_pc.h"

namespace pexlo {

TEST(GameProgram, IsFoundWhereGamesKeepIt)
{
    struct {
        std::vector<std::string> files, known_names;
        // None where the search must give up rather than guess.
        std::optional<PcPath> program;
    } cases[] = {
        {{"Game.exe", "unins000.exe", "CrashReporter.exe", "read me.txt"}, {}, "C:\\G\\Game.exe"},
        {{"Game.exe", "Editor.exe"}, {}, std::nullopt},
        {{"Game.exe", "Editor.exe"}, {"game.exe"}, "C:\\G\\Game.exe"},
        // Only the ASCII letters of a launcher's name are small for certain.
        {{"Äon.exe", "Editor.exe"}, {"Äon.exe"}, "C:\\G\\Äon.exe"},
        // The nearest folder counts before the order of the names, and that before any guess.
        {{"Start.exe", "bin\\Second.exe", "Binaries\\Win64\\First.exe"},
         {"first.exe", "second.exe"},
         "C:\\G\\bin\\Second.exe"},
        {{"x64\\Second.exe", "x64\\First.exe"}, {"first.exe", "second.exe"}, "C:\\G\\x64\\First.exe"},
        {{"Binaries\\Win64\\First.exe"}, {"first.exe"}, "C:\\G\\binaries\\win64\\First.exe"},
        {{"Start.exe", "data\\First.exe"}, {"first.exe"}, "C:\\G\\Start.exe"},
        {{"bin\\Only.exe"}, {}, std::nullopt},
        {{"native"}, {"native"}, "C:\\G\\native"},
    };
    // Each case gets a PC of its own, so files of one cannot make another ambiguous.
    for (const auto& [files, known_names, program] : cases) {
        TestPc pc;
        for (const auto& file : files)
            pc.file("C:\\G\\" + file, "");
        EXPECT_EQ(find_game_exe(pc.system, {"1", "Game", "C:\\G", known_names}), program) << files[0];
    }
    // Without a folder there is nowhere to look, and a known name does not help.
    TestPc pc;
    EXPECT_EQ(find_game_exe(pc.system, {"1", "Game", "", {"game.exe"}}), std::nullopt);
}

namespace {

// Gives each program's own path as its icon, and counts.
class PathIcons final : public ProgramFile {
public:
    bool is_program(std::string_view) override { return true; }
    std::optional<std::string> product_name(std::string_view) override { return std::nullopt; }
    std::optional<Icon> icon(std::string_view program, int) override
    {
        ++asked;
        return Icon{std::string(program)};
    }
    bool wants_administrator(std::string_view) override { return false; }

    int asked = 0;
};

}

TEST(GameProgram, LendsTheGameItsIcon)
{
    TestPc pc;
    auto icons = std::make_shared<PathIcons>();
    pc.system.program_file = icons;
    // The length of the content is the size that counts: setup.exe is largest with 5 but ruled out
    // by its name, so big.exe with 3 wins over launcher.exe with 2.
    pc.file("C:\\G\\launcher.exe", "12");
    pc.file("C:\\G\\big.exe", "123");
    pc.file("C:\\G\\setup.exe", "12345");
    // On the third level, the last that is searched by name; Deep.exe lies on the fourth.
    pc.file("C:\\G\\a\\b\\Game.exe", "1");
    pc.file("C:\\G\\a\\b\\c\\Deep.exe", "1");
    // Icons are remembered by game for the whole process, so each question that needs a new search
    // comes with a new id.
    auto icon_of = [&](std::string id, std::vector<std::string> exe_names) {
        auto data = cached_exe_icon(pc.system, {std::move(id), "Game", "C:\\G", std::move(exe_names)});
        constexpr std::string_view prefix = "data:image/png;base64,";
        return data && data->starts_with(prefix) ? base64_decode(data->substr(prefix.size())) : std::nullopt;
    };
    EXPECT_EQ(icon_of("icon-1", {"game.exe"}), "C:\\G\\a\\b\\Game.exe");
    EXPECT_EQ(icon_of("icon-2", {"deep.exe"}), "C:\\G\\big.exe"); // too deep to look for
    EXPECT_EQ(icon_of("icon-3", {}), "C:\\G\\big.exe");
    EXPECT_EQ(icon_of("icon-3", {}), "C:\\G\\big.exe");
    // Four questions, three searches: the second one for icon-3 was answered from memory.
    EXPECT_EQ(icons->asked, 3);
}

}
