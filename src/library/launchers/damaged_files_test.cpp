// Files that no launcher wrote: cut off, overwritten, nested without end, with entries without end. Each may
// cost its own game, never another one.
#include <random>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "library/launchers/epic_catalog.h"
#include "library/launchers/scan.h"
#include "library/launchers/steam.h"
#include "library/launchers/test_pc.h"

namespace pexlo {

namespace {

using testing::IsSupersetOf;

std::string repeated(std::string_view text, std::size_t times)
{
    std::string result;
    result.reserve(text.size() * times);
    while (times-- > 0)
        result += text;
    return result;
}

class DamagedFilesTest : public testing::Test {
protected:
    DamagedFilesTest()
    {
        for (int id : {10, 20})
            pc.file(steam_manifest(id), fmt::format(manifest, id));
        for (const auto* app : {"One", "Two"})
            pc.file(epic_item(app), fmt::format(item, app));
        for (const auto* product : {"valorant.live", "lion.live"})
            pc.file(riot_settings(product), "product_install_full_path: C:/Game");
        pc.folder("C:\\Program Files\\Steam\\steamapps\\common\\Game");
        pc.folder("C:\\Game");
        pc.file(
            config,
            R"("UserLocalConfigStore" { "Software" { "Valve" { "Steam" { "apps" { "10" { "Playtime" "5" } } } } } })");
        pc.file("C:\\Program Files\\Steam\\appcache\\appinfo.vdf",
                std::string("\x28\x44\x56\x07\0\0\0\0\x0a\0\0\0\x66\0\0\0", 16) + std::string(60, '\0') +
                    std::string("\0appinfo\0\0common\0\1name\0Game\0\1type\0Game\0\x08\x08\x08", 42) +
                    std::string(4, '\0'));
    }

    static std::string steam_manifest(int id)
    {
        return fmt::format("C:\\Program Files\\Steam\\steamapps\\appmanifest_{}.acf", id);
    }
    static std::string epic_item(std::string_view app)
    {
        return fmt::format("C:\\ProgramData\\Epic\\EpicGamesLauncher\\Data\\Manifests\\{}.item", app);
    }
    static std::string riot_settings(std::string_view product)
    {
        return fmt::format("C:\\ProgramData\\Riot Games\\Metadata\\{0}\\{0}.product_settings.yaml", product);
    }

    std::vector<std::string> found()
    {
        std::vector<std::string> keys;
        for (const auto& game : scan_installed_games(pc.system))
            keys.push_back(game.key());
        return keys;
    }

    static constexpr auto manifest =
        R"("AppState" {{ "appid" "{}" "name" "Game" "StateFlags" "4" "installdir" "Game" "depots" {{ "1" {{ }} }} }})";
    static constexpr auto item =
        R"({{"AppName": "{}", "DisplayName": "Game", "InstallLocation": "C:\\Game", "ProcessNames": ["a.exe"]}})";
    static constexpr auto config = "C:\\Program Files\\Steam\\userdata\\1\\config\\localconfig.vdf";

    TestPc pc;
};

}

TEST_F(DamagedFilesTest, CostNoOtherGame)
{
    const std::string contents[] = {
        repeated("\"a\"{", 1'000'000),
        repeated("\"a\"{", 1'000'000) + repeated("}", 1'000'000),
        repeated("[", 1'000'000),
        repeated(R"({"a":)", 1'000'000),
        R"({"AppName": [)" + repeated("1,", 100'000) + "1]}",
        "\"AppState\" {" + repeated("\"appid\" \"x\" ", 100'000) + "}",
        repeated("product_install_full_path: ''\n", 100'000),
        repeated("\xff\xfe\0x", 1000),
        "",
    };
    for (const auto& content : contents) {
        for (const auto& path :
             {steam_manifest(20), epic_item("Two"), riot_settings("lion.live"), std::string(config)})
            pc.file(path, content);
        EXPECT_THAT(found(), IsSupersetOf({"STEAM:10", "EPIC:One", "RIOT:valorant"}))
            << content.substr(0, 20);
        EXPECT_TRUE(steam_owned_games(pc.system).empty());
        EXPECT_TRUE(epic_catalog_app_ids(content).by_id.empty());
    }
}

TEST_F(DamagedFilesTest, CostNoTimeWhenTheyAreNoFiles)
{
    for (const auto& path : {steam_manifest(30), epic_item("Three")})
        ASSERT_EQ(mkfifo(pc.system.drives->to_native(path)->c_str(), 0600),
                  0); // nobody will ever write into it
    EXPECT_THAT(found(), IsSupersetOf({"STEAM:10", "EPIC:One", "RIOT:valorant"}));
}

// This finds its faults when it runs with the address checks on.
TEST_F(DamagedFilesTest, CostNoOtherGameWhereverTheyAreDamaged)
{
    ASSERT_EQ(found().size(), 6);
    ASSERT_EQ(steam_owned_games(pc.system).size(), 1);
    std::mt19937 random(11);
    const std::string paths[] = {steam_manifest(20), epic_item("Two"), riot_settings("lion.live"), config,
                                 "C:\\Program Files\\Steam\\appcache\\appinfo.vdf"};
    std::map<std::string, std::string> whole;
    for (const auto& path : paths)
        whole[path] = *read_file(*pc.system.drives->to_native(path));
    for (int round = 0; round < 500; ++round) {
        for (const auto& [path, content] : whole) {
            auto damaged = content;
            for (auto changes = random() % 4; changes > 0; --changes)
                damaged[random() % damaged.size()] = "\"{}\\\0\xff[]:,9\x08"[random() % 13];
            if (random() % 4 == 0)
                damaged.resize(random() % damaged.size());
            pc.file(path, damaged);
        }
        EXPECT_THAT(found(), IsSupersetOf({"STEAM:10", "EPIC:One", "RIOT:valorant"}));
        steam_owned_games(pc.system);
    }
}

}
