// Every launcher's traces as they really look, and the odd ones among them.
#include "library/launchers/scan.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "library/launchers/readers.h"
#include "library/launchers/steam.h"
#include "library/launchers/test_pc.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// The tests fill a PC of their own with a launcher's files, folders and registry keys, and compare
// what a scan returns with the keys and names expected. The helpers write a game that the scan
// takes, so a test changes only the detail that it is about.
class ScanTest : public testing::Test {
protected:
    // Writes the manifest and the folder, since the scan needs both. The flags default to 4, the
    // bit for fully installed.
    void steam_game(std::string_view library, int id, std::string_view name, std::string_view folder,
                    std::string_view flags = "4")
    {
        pc.file(
            fmt::format("{}\\steamapps\\appmanifest_{}.acf", library, id),
            fmt::format(R"("AppState" {{ "appid" "{}" "name" "{}" "StateFlags" "{}" "installdir" "{}" }})",
                        id, name, flags, folder));
        pc.folder(fmt::format("{}\\steamapps\\common\\{}", library, folder));
    }
    // What `more` holds goes in before the closing brace, so it has to start with a comma unless
    // it is empty. All these games share one folder, which is allowed: only an equal key makes a
    // duplicate.
    void epic_game(std::string_view app, std::string_view more)
    {
        pc.folder("C:\\Epic\\Game");
        // The ending is in capitals here, and the scan has to accept it like the small one.
        pc.file(fmt::format("C:\\ProgramData\\Epic\\EpicGamesLauncher\\Data\\Manifests\\{}.ITEM", app),
                fmt::format(
                    R"({{"AppName": "{}", "DisplayName": "The {}", "InstallLocation": "C:\\Epic\\Game"{}}})",
                    app, app, more));
    }

    // "STEAM:10 Name"
    std::vector<std::string> found()
    {
        std::vector<std::string> games;
        for (const auto& game : scan_installed_games(pc.system))
            games.push_back(game.key() + " " + game.name);
        return games;
    }

    TestPc pc;
};

}

TEST_F(ScanTest, FindsNothingOnAPcWithoutLaunchers)
{
    EXPECT_THAT(found(), IsEmpty());
    // Steam has fixed places to look in even without a registry key, so this holds only if their
    // existence is checked.
    EXPECT_FALSE(steam_present(pc.system));
    EXPECT_FALSE(xbox_present(pc.system));
}

TEST_F(ScanTest, ReadsAllLibrariesOfSteam)
{
    pc.key("Software\\Valve\\Steam", {{"SteamPath", "c:/steam"}}, "user.reg");
    // The contentid is a plain value among the libraries; having no path, it must add none.
    pc.file("C:\\Steam\\steamapps\\libraryfolders.vdf",
            R"("libraryfolders" { "0" { "path" "C:\\Steam" } "1" { "path" "D:\\Games" } "contentid" "1" })");
    steam_game("C:\\Steam", 10, "First", "First");
    // 6 is 4 + 2, so the bit for fully installed is set. The name expected is not the manifest's
    // but the one that display_name_for gives for 480.
    steam_game("C:\\Steam", 480, "Some SDK", "480", "6");
    // The same id as in Steam's own folder, which is read first, so this one is dropped.
    steam_game("D:\\Games", 10, "First again", "First");
    steam_game("D:\\Games", 20, "Second", "Second");
    // 1026 is 1024 + 2 and lacks the bit 4, so the game does not count as installed.
    steam_game("D:\\Games", 30, "Still loading", "Third", "1026");
    // This one is left out for the start of its name, the next one for its id, which is in the
    // table of tools.
    steam_game("D:\\Games", 40, "Proton 8.0", "Proton 8.0");
    steam_game("D:\\Games", 228980, "Redistributables", "Shared");
    steam_game("D:\\Games", 50, "Gone", "Gone");
    // The manifest stays behind and must not be enough by itself.
    std::filesystem::remove(*pc.system.drives->to_native("D:\\Games\\steamapps\\common\\Gone"));
    // A negative id, no installdir and no closing brace: it must cost no other game.
    pc.file("D:\\Games\\steamapps\\appmanifest_60.acf", "\"AppState\" { \"appid\" \"-5\" \"name\" \"Odd\"");
    EXPECT_THAT(found(), UnorderedElementsAre("STEAM:10 First", "STEAM:480 Spacewar", "STEAM:20 Second"));
}

TEST_F(ScanTest, FindsTheLibrariesInADamagedList)
{
    steam_game("D:\\One", 10, "First", "First");
    steam_game("D:\\Two", 20, "Second", "Second");
    // A stray quote and an end in the middle of a string damage the list as a whole, but both path
    // lines can still be read alone. There is no registry key either, so Steam itself is found at
    // one of its fixed places.
    pc.file("C:\\Program Files\\Steam\\steamapps\\libraryfolders.vdf", R"("libraryfolders"
{
	"0"
	{
		"path"		"D:\\One"
		"label"		"
	}
	"1"
	{
		"path"		"D:\\Two"
		"apps"
		{
			"8)");
    EXPECT_THAT(found(), UnorderedElementsAre("STEAM:10 First", "STEAM:20 Second"));
}

TEST_F(ScanTest, ReadsASteamThatRunsWithoutWine)
{
    // With the links above home resolved, paths built from it can be compared with those that the
    // scan returns.
    auto home = std::filesystem::canonical(pc.system.folders->home().parent_path()) / "home";
    auto steam = home / ".local/share/Steam";
    std::filesystem::create_directories(steam);
    auto place = *pc.system.drives->to_windows(steam);
    // Z: is the letter that Wine usually gives to the root of the Linux file system.
    EXPECT_TRUE(place.starts_with("Z:\\"));
    steam_game(place, 10, "Native", "Native");
    // The path begins with a slash, so pc_path has to translate it first.
    pc.file(place + "\\steamapps\\libraryfolders.vdf",
            fmt::format(R"("libraryfolders" {{ "0" {{ "path" "{}" }} }})", steam.string()));

    auto games = scan_installed_games(pc.system);
    // Ends the test here if it fails, so games[0] is never read from an empty list.
    ASSERT_EQ(games.size(), 1);
    EXPECT_EQ(games[0].install_dir, place + "\\steamapps\\common\\Native");

    // Moved to another disk, where its processes will say they are.
    std::filesystem::rename(steam / "steamapps/common/Native", pc.root() / "drive_d/Moved");
    std::filesystem::create_directory_symlink(pc.root() / "drive_d/Moved", steam / "steamapps/common/Native");
    // The manifest still says Native, but in its place stands a link, so RealFolders has to take
    // the long way through real_folder.
    EXPECT_EQ(scan_installed_games(pc.system).at(0).install_dir, "D:\\Moved");
}

TEST_F(ScanTest, LeavesOutWhatWouldOwnEveryProgram)
{
    auto home = *pc.system.drives->to_windows(pc.system.folders->home());
    int number = 0;
    // Only the last folder is an ordinary one, and as the eighth it gets the id 8. The third is in
    // small letters with forward slashes and one at its end, so the check must not depend on
    // spelling.
    for (const auto& folder :
         {PcPath("C:\\"), PcPath("D:\\"), PcPath("c:/program files (x86)/"), PcPath("D:\\Program Files"),
          PcPath("C:\\Windows"), home, PcPath(parent_folder(home)), PcPath("D:\\Games")}) {
        pc.folder(folder);
        // The folder is the game's name too, so a failure shows which folder came through.
        pc.key("Software\\GOG.com\\Games\\" + std::to_string(++number),
               {{"gameName", folder}, {"path", folder}});
    }
    EXPECT_THAT(found(), UnorderedElementsAre("GOG:8 D:\\Games"));
}

TEST_F(ScanTest, NamesAFolderAsItsProcessesWill)
{
    // An empty scan makes at(0) throw, which fails the test at once.
    auto folder_found = [&] { return scan_installed_games(pc.system).at(0).install_dir; };
    epic_game("Game", "");
    EXPECT_EQ(folder_found(), "C:\\Epic\\Game");

    // The link is now the parent and not the game's folder, so this tries the path that parent_at
    // puts together.
    std::filesystem::rename(pc.root() / "drive_c/Epic", pc.root() / "drive_d/Moved");
    std::filesystem::create_directory_symlink("../drive_d/Moved", pc.root() / "drive_c/Epic");
    EXPECT_EQ(folder_found(), "D:\\Moved\\Game");

    // The game's own folder gets a letter, so the root of that drive is its path from now on. This
    // is the case for which RealFolders keeps the names of the drives' folders.
    std::filesystem::create_directory_symlink("../drive_d/Moved/Game", pc.root() / "dosdevices/e:");
    std::filesystem::last_write_time(pc.root() / "dosdevices", {}); // the file system's clock is coarse
    EXPECT_EQ(folder_found(), "E:\\");
}

TEST_F(ScanTest, TakesGamesAmongEpicsManifests)
{
    // It names itself as its main game, which must not make it an addition as it does Costume
    // below.
    epic_game("Game", R"(, "MainGameAppName": "Game", "AppCategories": ["public", "games"],
        "LaunchExecutable": "Binaries/Win64/Game.EXE", "ProcessNames": [" game.exe ", "Game64.exe", "", 7])");
    epic_game("Half", R"(, "bIsIncompleteInstall": true)");
    // Only a real boolean marks an incomplete install; the text "true" does not, so this game
    // stays.
    epic_game("Odd", R"(, "bIsIncompleteInstall": "true")");
    epic_game("Costume", R"(, "MainGameAppName": "Game")");
    // Capitals must not let an add-on through.
    epic_game("Maps", R"(, "AppCategories": ["ADDONS"])");
    // The bracket is never closed, so this is not valid JSON, and only this manifest may be lost
    // by it.
    epic_game("Cut", R"(, "AppCategories": [)");
    EXPECT_THAT(found(), UnorderedElementsAre("EPIC:Game The Game", "EPIC:Odd The Odd"));
    auto games = scan_epic_manifests(pc.system);
    // Searched for by its id, so the order of the manifests does not matter.
    auto game = std::ranges::find(games, "Game", &ScannedGame::external_id);
    ASSERT_NE(game, games.end());
    // Both spellings of game.exe become one entry, and the empty text and the number are passed
    // over.
    EXPECT_THAT(game->exe_names, ElementsAre("game.exe", "game64.exe"));
}

TEST_F(ScanTest, TakesGamesFromTheRegistry)
{
    // Nearly all entries below share this folder, since the scan tells games apart by key and not
    // by folder.
    pc.folder("C:\\Games\\One");
    // The folder is there, so a missing folder cannot be the reason why 78 is left out.
    pc.folder("C:\\Ubisoft\\Ubisoft Game Launcher\\");
    std::string gog = "Software\\Wow6432Node\\GOG.com\\Games\\";
    pc.key(gog + "1",
           {{"gameName", " One "}, {"path", "C:\\Games\\One"}, {"exe", "C:\\Games\\One\\Bin/One.exe"}});
    // A blank dependsOn counts as none, so this is a game, and its gameID 22 goes before the
    // subkey's name 2.
    pc.key(gog + "2",
           {{"gameID", "22"}, {"gameName", "Two"}, {"path", "C:\\Games\\One"}, {"dependsOn", " "}});
    pc.key(gog + "3", {{"gameName", "Extra"}, {"path", "C:\\Games\\One"}, {"dependsOn", "1"}});
    // This folder is never made, so the scan has to drop the game.
    pc.key(gog + "4", {{"gameName", "Lost"}, {"path", "C:\\Games\\Lost"}});
    // Only 64-bit programs see this one, and no launcher is one where the other view is there.
    pc.key("Software\\GOG.com\\Games\\5", {{"gameName", "Hidden"}, {"path", "C:\\Games\\One"}});

    // The path has forward slashes and one at its end, and the name expected, One, is that of the
    // folder.
    pc.key("Software\\Ubisoft\\Launcher\\Installs\\77", {{"InstallDir", "C:/Games/One/"}});
    pc.key("Software\\Ubisoft\\Launcher\\Installs\\78",
           {{"InstallDir", "C:\\Ubisoft\\Ubisoft Game Launcher\\"}});
    pc.key("Software\\EA Games\\The EA One", {{"Install Dir", "C:\\Games\\One\\"}});

    std::string uninstall = "Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\";
    auto program = [&](std::string_view id, std::string_view name, std::string_view publisher) {
        pc.key(uninstall + std::string(id),
               {{"DisplayName", name}, {"Publisher", publisher}, {"InstallLocation", "C:\\Games\\One"}});
    };
    // Only b1 is expected, although its publisher is partly in capitals: b2 is the launcher
    // itself, b3 a redistributable, and b4 comes from another publisher.
    program("b1", "Battle", "BLIZZARD Entertainment");
    program("b2", "Battle.net Launcher", "Blizzard Entertainment");
    program("b3", "Blizzard Redistributable", "Blizzard Entertainment");
    program("b4", "Editor", "Somebody");
    EXPECT_THAT(found(), UnorderedElementsAre("GOG:1 One", "GOG:22 Two", "UBISOFT:77 One",
                                              "EA:The EA One The EA One", "BATTLENET:b1 Battle"));
    // The path mixes both kinds of slash, and the name starts after the last one of either kind.
    EXPECT_THAT(scan_gog(pc.system)[0].exe_names, ElementsAre("one.exe"));
}

TEST_F(ScanTest, ReadsTheSettingsOfRiotAndXbox)
{
    pc.folder("C:\\Riot Games\\VALORANT\\live");
    // The first path is empty and must not end the search. The second is indented, quoted and
    // followed by a carriage return, all of which has to come off.
    pc.file("C:\\ProgramData\\Riot Games\\Metadata\\valorant.live\\valorant.live.product_settings.yaml",
            "a: b\r\nproduct_install_full_path: \"\"\r\n"
            "  product_install_full_path: \"C:/Riot Games/VALORANT/live\"\r\n");
    // The display name only refers to a resource, so the folder's name is expected in its place.
    pc.file("D:\\XboxGames\\Folder\\Content\\MicrosoftGame.config",
            "<Game><Identity Publisher='x' Name=\"A.Game\"/><ShellVisuals "
            "DefaultDisplayName=\"ms-resource:X\"/>");
    pc.file("D:\\XboxGames\\Fox\\Content\\MicrosoftGame.config",
            "<Identity Name=\"B.Game\"/><ShellVisuals DefaultDisplayName=\"Fox &amp; &quot;Hound&quot;\"/>");
    // The Xbox files are there already, but they count only once their drive has a .GamingRoot.
    EXPECT_THAT(found(), ElementsAre("RIOT:valorant VALORANT"));
    pc.file("D:\\.GamingRoot", "RGBX");
    EXPECT_THAT(found(), UnorderedElementsAre("RIOT:valorant VALORANT", "XBOX:A.Game Folder",
                                              "XBOX:B.Game Fox & \"Hound\""));
    EXPECT_EQ(scan_riot(pc.system)[0].install_dir, "C:\\Riot Games\\VALORANT\\live");
}

TEST_F(ScanTest, ReadsTheSteamThatRanLast)
{
    auto home = std::filesystem::canonical(pc.system.folders->home().parent_path()) / "home";
    int number = 0;
    for (const auto* place : {".local/share/Steam", ".var/app/com.valvesoftware.Steam/.local/share/Steam"}) {
        std::filesystem::create_directories(home / place);
        auto steam = *pc.system.drives->to_windows(home / place);
        steam_game(steam, ++number, "Game", "Game");
        // The content does not matter, as steam_install_dirs looks only at the file's time.
        pc.file(steam + "\\config\\config.vdf", "");
        // The places get one and two hours after the clock's epoch. Both have a steamapps folder,
        // so the time alone decides.
        std::filesystem::last_write_time(home / place / "config/config.vdf",
                                         std::filesystem::file_time_type(std::chrono::hours(number)));
    }
    // Only the Steam that comes first is read; the games of the other are not added.
    EXPECT_THAT(found(), ElementsAre("STEAM:2 Game"));
}

}
