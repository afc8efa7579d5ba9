#include "clips/clip_folder.h"

#include <algorithm>

#include <gmock/gmock.h>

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
    auto a_day_ago = std::filesystem::last_write_time(folder / "new.mp4") - std::chrono::hours(24);
    std::filesystem::last_write_time(folder / ".old.mp4", a_day_ago);

    auto files = clip_folder_files(folder.path());
    std::ranges::sort(files, {}, &ClipFolderFile::modified);
    ASSERT_EQ(files.size(), 2);
    EXPECT_EQ(files[0].path, folder / ".old.mp4");
    EXPECT_EQ(files[0].size, 5368709120);
    EXPECT_EQ(files[0].modified, a_day_ago);
    EXPECT_EQ(files[1].path, folder / "new.mp4");
    EXPECT_TRUE(clip_folder_files(folder / "missing").empty());
}

}
