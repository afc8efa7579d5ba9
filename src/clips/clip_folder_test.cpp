/*
 * Checks the clip folder's functions on real temporary folders: what is listed and pruned, and how
 * a NewFile is named, kept, dropped and cleaned up after a crash.
 */
#include "clips/clip_folder.h"

#include <algorithm>

#include <gmock/gmock.h>

#include "base/text.h"

namespace pexlo {

TEST(ClipFolder, ListsItsOwnFilesOnly)
{
    TemporaryFolder folder;
    ASSERT_TRUE(replace_file(folder / "new.mp4", "12345"));
    ASSERT_TRUE(replace_file(folder / ".old.mp4", "1"));
    ASSERT_TRUE(replace_file(folder / "thumbs/new.jpg", "123"));
    std::filesystem::create_symlink(folder / "new.mp4", folder / "link.mp4");
    std::filesystem::create_symlink(folder / "nowhere", folder / "dangling.mp4");
    // Only as large as it says, which a 32-bit size would get wrong.
    std::filesystem::resize_file(folder / ".old.mp4", std::uintmax_t{5} << 30);
    // Both times come from one file, so the difference below is exactly 24 hours, or 86'400'000
    // milliseconds.
    auto a_day_ago = std::filesystem::last_write_time(folder / "new.mp4") - std::chrono::hours(24);
    std::filesystem::last_write_time(folder / ".old.mp4", a_day_ago);

    auto files = clip_folder_files(folder.path());
    std::ranges::sort(files, {}, &FolderEntry::modified);
    ASSERT_EQ(files.size(), 2);
    EXPECT_EQ(files[0].name, ".old.mp4");
    EXPECT_EQ(files[0].size, 5368709120);
    EXPECT_EQ(files[1].modified - files[0].modified, 86'400'000);
    EXPECT_EQ(files[1].name, "new.mp4");
    EXPECT_TRUE(clip_folder_files(folder / "missing").empty());

    // Removing the old file leaves 5 bytes, which is just within the limit, so the new one stays.
    prune_folder_to_size(folder.path(), 5);
    EXPECT_FALSE(entry_at(folder / ".old.mp4"));
    EXPECT_TRUE(entry_at(folder / "new.mp4"));
}

TEST(ClipFolder, ANewFileGetsTheFirstFreeNameThatFitsOnceItIsComplete)
{
    TemporaryFolder folder;
    std::string stem;
    // Each character takes 3 bytes, 300 in all. With the 6 bytes of " 1.mp4" there is room for 79
    // of them: 237 + 6 = 243 of the 244 allowed, where 80 would make 246.
    for (int i = 0; i < 100; ++i)
        stem += "漢";
    auto begin = [&] {
        auto ending = [](int n) { return " " + std::to_string(n) + ".mp4"; };
        return NewFile::begin(folder / "game", stem, ending, folder / "notes");
    };
    auto names = [&] {
        std::vector<std::string> endings;
        for (const auto& file : clip_folder_files(folder / "game"))
            endings.push_back(file.name.substr(file.name.find(' ')));
        return endings;
    };
    {
        auto first = begin(), second = begin(), dropped = begin();
        EXPECT_THAT(names(), testing::UnorderedElementsAre(" 1.mp4.part", " 2.mp4.part", " 3.mp4.part"));
        // The second to begin is the first to be kept and gets number 1, since the unfinished
        // files hold only ".part" names. The first one then finds 1 taken and gets 2.
        auto path = second->keep().value();
        EXPECT_TRUE(is_utf8(path.string()));
        EXPECT_TRUE(create_file(sidecar_path(path), "{}"));
        EXPECT_THAT(first->keep()->string(), testing::EndsWith("漢 2.mp4"));
    }
    EXPECT_THAT(names(), testing::UnorderedElementsAre(" 1.mp4", " 1.mp4.pexlo.json", " 2.mp4"));
    // The last note to go takes its folder along.
    EXPECT_FALSE(entry_at(folder / "notes"));

    auto left_by_a_crash = begin();
    // Stands for a note whose path broke off: it names the game folder, which lacks the ".part"
    // ending and must survive. Only the unfinished file goes, and the three from before remain.
    ASSERT_TRUE(create_file(folder / "notes/cut short", (folder / "game").string()));
    NewFile::discard_unfinished(folder / "notes");
    EXPECT_EQ(names().size(), 3);
}

}
