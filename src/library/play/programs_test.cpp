/*
 * Checks the titles, the name tables and the list of running programs by small examples. The first
 * two tests hand texts to plain functions; the last fills a fake system with files and processes
 * and reads the list back as text.
 */
#include "library/play/programs.h"

#include <gmock/gmock.h>

#include "platform/fake/fake_platform.h"

namespace pexlo {

TEST(Programs, HaveReadableNames)
{
    // Dots at the front go but the one before "v2" stays, letters beyond ASCII have their case
    // told as well, and capitals in a row stay together.
    const std::pair<const char*, const char*> cases[] = {
        {"C:\\Games\\MyCoolGame-Win64.exe", "My Cool Game Win64"},
        {"C:\\Games\\dark_souls__iii.exe", "dark souls iii"},
        {"C:\\Games\\..hidden-.exe", "hidden"},
        {"C:\\Games\\größteÄpfel.v2.exe", "größte Äpfel.v2"},
        {"C:\\Games\\HUD.exe", "HUD"},
    };
    for (const auto& [path, name] : cases)
        EXPECT_EQ(program_display_name(path), name);
}

TEST(Programs, ThatOpenDocumentsAreNeverGames)
{
    for (const auto* program : {"gedit", "gimp-2.10", "vim.gtk3", "dolphin", "soffice.bin", "notepad.exe"})
        EXPECT_TRUE(is_never_game(program)) << program;
    for (const auto* program : {"dolphin.exe", "2048", "game-1.0", "java"}) // the first is an emulator
        EXPECT_FALSE(is_never_game(program)) << program;
}

TEST(Programs, ThatRunAreOfferedOnceAndWithoutWhatIsNoGame)
{
    FakeSystem pc;
    ProcessId next = 1;
    // zebra comes before Apple, so the order of the result has to come from sorting. The two
    // spellings of Apple must end as one entry, with the first spelling.
    for (const auto* path :
         {"C:\\Pexlo\\pexlo.exe", "C:\\Games\\zebra.exe", "C:\\Games\\Apple.exe", "C:\\GAMES\\apple.EXE",
          "C:\\Windows\\notepad.exe", "C:\\Program Files\\Google\\Chrome\\Application\\other.exe",
          "D:\\firefox.exe", "C:\\Program Files\\WindowsApps\\Microsoft.Photos\\photos.exe",
          "C:\\Steam\\steamwebhelper.exe", "Z:\\opt\\firefox\\firefox"}) {
        ASSERT_TRUE(replace_file(*pc.drives->to_native(path), ""));
        pc.processes->add(next++, path);
    }
    // No file is made for this one, so the look at the disk drops it.
    pc.processes->add(next++, "Z:\\app\\bin\\sandboxed");
    pc.processes->running.push_back({"protected.exe", next});

    std::vector<std::string> shown;
    for (const auto& program : running_programs(pc.platform()))
        shown.push_back(program.exe + "|" + program.name + "|" + program.path);
    EXPECT_THAT(shown, testing::ElementsAre("Apple.exe|Apple|C:\\Games\\Apple.exe",
                                            "zebra.exe|zebra|C:\\Games\\zebra.exe"));
}

}
