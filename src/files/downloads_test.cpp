/*
 * Runs save_to_downloads against fake folders and looks at the files that come out. One test feeds
 * it awkward names and checks the path, content and permissions, then names that must be refused;
 * the other saves under names that are already taken. Within a test the files stay, so earlier
 * cases decide which numbers later ones get.
 */
#include "files/downloads.h"

#include <gmock/gmock.h>

#include "platform/fake/fake_platform.h"

namespace pexlo {

TEST(Downloads, NamesBecomeHarmless)
{
    // 150 letters are cut to 100.
    const std::string long_stem(150, 'x');
    auto repeated = [](int count, std::string text) {
        std::string all;
        while (count-- > 0)
            all += text;
        return all;
    };
    // The order counts: "..txt" has no stem left and takes "file.txt", so "CON.txt", a device's
    // name, becomes "file (1).txt". 100 characters of three bytes are cut to 66, as 198 bytes are
    // the most that fit into 200.
    const std::pair<std::string, std::string> cases[] = {
        {"report.PDF", "report.pdf"},
        {"../../evil/a.txt", "a.txt"},
        {"..\\..\\evil\\b.txt", "b.txt"},
        {"  notes.txt. .", "notes.txt"},
        {"a<b>c\t\u202e.txt", "abc.txt"},
        {"..txt", "file.txt"},
        {"CON.txt", "file (1).txt"},
        {"lpt9.log", "file.log"},
        {"console.txt", "console.txt"},
        {"archive.tar.gz", "archive.tar.gz"},
        {long_stem + ".txt", long_stem.substr(0, 100) + ".txt"},
        {"Grüße 🎮.png", "Grüße 🎮.png"},
        {repeated(100, "遊") + ".png", repeated(66, "遊") + ".png"}, // longer ones have no place on a disk
    };
    FakeFolders folders;
    for (const auto& [name, expected] : cases) {
        auto saved = save_to_downloads(folders, name, name, "https://pexlo.example/");
        ASSERT_TRUE(saved) << name;
        EXPECT_EQ(*saved, folders.downloads() / expected);
        EXPECT_EQ(read_file(*saved), name);
        EXPECT_EQ(std::filesystem::status(*saved).permissions(), std::filesystem::perms(0600));
    }
    // Besides kinds that could run: no extension, one of nine characters, one with a space or a
    // letter beyond ASCII, and nothing before the only dot. "dir.txt/" ends in a slash, which
    // leaves an empty name.
    for (auto name :
         {"a.exe", "a.EXE", "a.scr", "photo.png.desktop", "a.AppImage", "installer.msix", ".gitignore",
          "README", "name.", "data.abcdefghi", "x.tx t", "photo.jpé", "   .txt", "dir.txt/", ""})
        EXPECT_EQ(save_to_downloads(folders, name, "", "").error().text(), "unsafe") << name;
}

TEST(Downloads, NothingThatIsThereIsOverwritten)
{
    FakeFolders folders;
    // The content is the expected name, so the first file shows afterwards whether a later one
    // replaced it.
    for (auto expected : {"photo.png", "photo (1).png", "photo (2).png"})
        EXPECT_EQ(save_to_downloads(folders, "photo.png", expected, ""), folders.downloads() / expected);
    EXPECT_EQ(read_file(folders.downloads() / "photo.png"), "photo.png");
    // A link that somebody laid there is a name that is taken, not a way to another file.
    std::filesystem::create_symlink(folders.root / "elsewhere", folders.downloads() / "link.txt");
    EXPECT_EQ(save_to_downloads(folders, "link.txt", "x", ""), folders.downloads() / "link (1).txt");
    // The link's target does not exist, so writing through the link would have made it.
    EXPECT_FALSE(std::filesystem::exists(folders.root / "elsewhere"));
}

}
