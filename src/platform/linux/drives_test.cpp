/*
 * Builds a small Wine folder in a temporary place and checks the translation of paths in both
 * directions. The fixture links C to "drive_c" and Z to the root, and the tests add further
 * drives. One Drives object serves a whole test, so links and folders changed midway also check
 * that its caches notice.
 */
#include "platform/drives.h"

#include <gmock/gmock.h>

#include "platform/linux/services.h"

namespace pexlo {

namespace {

class DrivesTest : public testing::Test {
protected:
    DrivesTest()
    {
        std::filesystem::create_directories(pc / "dosdevices");
        std::filesystem::create_directories(pc / "drive_c/Program Files (x86)/Steam");
        std::filesystem::create_directories(pc / "drive_c/Spiele/Über");
        // Two names that differ only in case need a file system that tells them apart. They show
        // that an exact match goes before a match without case.
        std::filesystem::create_directories(pc / "drive_c/games");
        std::filesystem::create_directories(pc / "drive_c/Games");
        std::filesystem::create_directories(pc / "drive_c/Other disk/Library");
        link("c:", "../drive_c");
        link("z:", "/");
    }
    void link(const char* drive, const Path& target)
    {
        std::filesystem::create_directory_symlink(target, pc / "dosdevices" / drive);
    }
    // Below the PC's folder.
    std::string native(std::string_view path)
    {
        auto found = drives->to_native(path);
        return found ? found->lexically_relative(pc).string() : "none";
    }

    TemporaryFolder folder;
    // Resolved, because the answers are resolved paths too and would differ if the temporary
    // folder were reached through a link. The members depend on this order: folder, then pc, then
    // drives.
    Path pc = std::filesystem::canonical(folder.path());
    std::shared_ptr<Drives> drives = linux_drives(pc);
};

}

TEST_F(DrivesTest, FindsWindowsPathsWhateverTheirCaseAndSlashes)
{
    const std::pair<const char*, const char*> cases[] = {
        {"C:\\Program Files (x86)\\Steam", "drive_c/Program Files (x86)/Steam"},
        {"c:/program files (X86)/STEAM/", "drive_c/Program Files (x86)/Steam"},
        {"\\\\?\\C:\\spiele\\üBER", "drive_c/Spiele/Über"},
        {"C:\\games", "drive_c/games"}, // the exact name before any other
        {"C:\\Games", "drive_c/Games"},
        {"C:\\spiele\\New Game\\save.dat", "drive_c/Spiele/New Game/save.dat"}, // not there yet
        {"C:\\spiele\\..\\..\\..\\games", "drive_c/games"},                     // never above the drive
        {"C:", "drive_c"},
        {"D:\\Games", "none"},
        {"Games", "none"},
        {"", "none"},
    };
    for (const auto& [path, expected] : cases)
        EXPECT_EQ(native(path), expected) << path;
}

TEST_F(DrivesTest, NamesAPlaceByTheDriveThatLiesClosestToIt)
{
    // D lies inside C, so both drives contain "Other disk/Library/x" and the longer folder has to
    // win. "Other disks" merely begins with the same letters and stays on C.
    link("d:", pc / "drive_c/Other disk");
    EXPECT_EQ(drives->to_windows(pc / "drive_c/Games"), "C:\\Games");
    EXPECT_EQ(drives->to_windows(pc / "drive_c/Other disk/Library/x"), "D:\\Library\\x");
    EXPECT_EQ(drives->to_windows(pc / "drive_c/Other disks"), "C:\\Other disks");
    EXPECT_EQ(drives->to_windows("/usr/games"), "Z:\\usr\\games");
    EXPECT_EQ(drives->to_windows("/"), "Z:\\");
}

TEST_F(DrivesTest, SeesDrivesAndFoldersThatChangeWhileItRuns)
{
    // Fills the table and the remembered folders, so that the changes below meet caches that are
    // out of date.
    EXPECT_EQ(native("c:\\program files (x86)\\steam"), "drive_c/Program Files (x86)/Steam");
    EXPECT_EQ(native("E:\\"), "none");
    link("e:", "../drive_c/Spiele");
    // The remembered "Program Files (x86)" is gone from here on. The last check asks for the same
    // path and has to find the new spelling.
    std::filesystem::rename(pc / "drive_c/Program Files (x86)", pc / "drive_c/PROGRAM FILES (x86)");
    EXPECT_EQ(native("e:\\über"), "drive_c/Spiele/Über");
    link("f:", pc / "media/disk"); // not plugged in yet
    EXPECT_EQ(native("F:\\games"), "media/disk/games");
    // Creating the target does not touch "dosdevices", so the table stays as it is. The drive was
    // accepted while its folder was missing, and now the real spelling "Games" is found.
    std::filesystem::create_directories(pc / "media/disk/Games");
    EXPECT_EQ(native("F:\\games"), "media/disk/Games");
    EXPECT_EQ(drives->to_windows(pc / "media/disk/Games"), "F:\\Games");
    EXPECT_EQ(native("c:\\program files (x86)\\steam"), "drive_c/PROGRAM FILES (x86)/Steam");
}

TEST(Drives, ThatNobodyMadeAreTheWholeSystem)
{
    TemporaryFolder nothing;
    // Neither "dosdevices" nor "drive_c" exists: Z falls back to the root, while C has no folder
    // to stand for it.
    auto drives = linux_drives(nothing / "missing");
    EXPECT_EQ(drives->to_native("Z:\\etc\\passwd"), "/etc/passwd");
    EXPECT_EQ(drives->to_native("C:\\"), std::nullopt);
}

}
