// A scan of a PC with very many games, beside the mere reading of the same files.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/yardstick.h"
#include "library/launchers/scan.h"
#include "library/launchers/test_pc.h"

namespace pexlo {

namespace {

// Together these are the 2,000 of the benchmark's name, and the scan has to find exactly as many.
constexpr int steam_games = 1200, epic_games = 400, gog_games = 400;

// Steam's folder stands in the registry in small letters, as Steam itself writes it.
void fill(TestPc& pc)
{
    std::string steam = "C:\\Program Files (x86)\\Steam\\";
    // Steam's path is looked up among the current user's keys, hence user.reg.
    pc.key("Software\\Valve\\Steam", {{"SteamPath", "c:/program files (x86)/steam"}}, "user.reg");
    pc.file(steam + "steamapps\\libraryfolders.vdf",
            R"("libraryfolders" { "0" { "path" "C:\\Program Files (x86)\\Steam" } })");
    for (int i = 1; i <= steam_games; ++i) {
        // The depots make each manifest longer: the whole text has to be parsed, though
        // read_manifest takes nothing from them.
        std::string depots;
        for (int depot = 1; depot <= 12; ++depot)
            depots += fmt::format("\t\t\"{}\"\n\t\t{{\n\t\t\t\"manifest\"\t\t\"55201556370931820{}"
                                  "\"\n\t\t\t\"size\"\t\t\"{}\"\n\t\t}}\n",
                                  i * 100 + depot, depot, depot * 99991);
        // The flags need the bit 4, or read_manifest would take the game for one that is not fully
        // installed.
        pc.file(fmt::format("{}steamapps\\appmanifest_{}.acf", steam, i),
                fmt::format("\"AppState\"\n{{\n\t\"appid\"\t\t\"{0}\"\n\t\"name\"\t\t\"Game "
                            "{0}\"\n\t\"StateFlags\"\t\t\"4\"\n"
                            "\t\"installdir\"\t\t\"Game {0}\"\n\t\"InstalledDepots\"\n\t{{\n{1}\t}}\n}}\n",
                            i, depots));
        // The scan drops a game whose folder is missing, so each one gets a folder.
        pc.folder(fmt::format("{}steamapps\\common\\Game {}", steam, i));
    }
    for (int i = 1; i <= epic_games; ++i) {
        // The file's name is the number in 32 hexadecimal digits, so game 10 ends in 0A.item. The
        // tag of 1,500 letters only adds to the size.
        pc.file(
            fmt::format("C:\\ProgramData\\Epic\\EpicGamesLauncher\\Data\\Manifests\\{:032X}.item", i),
            fmt::format(
                R"({{"AppName": "app{0}", "DisplayName": "Game {0}", "InstallLocation": "C:\\Epic\\Game {0}",
                    "LaunchExecutable": "Game.exe", "AppCategories": ["games"], "InstallTags": ["{1}"]}})",
                i, std::string(1500, 'x')));
        pc.folder(fmt::format("C:\\Epic\\Game {}", i));
    }
    for (int i = 1; i <= gog_games; ++i) {
        auto path = fmt::format("C:\\GOG Games\\Game {}", i);
        // This is the view of the registry that SoftwareKey::open tries first.
        pc.key(fmt::format("Software\\Wow6432Node\\GOG.com\\Games\\{}", i),
               {{"gameName", fmt::format("Game {}", i)}, {"path", path}, {"exe", path + "\\Game.exe"}});
        pc.folder(path);
    }
}

void scan(benchmark::State& state)
{
    TestPc pc;
    fill(pc);
    // Any other count ends the benchmark with an error, so a scan that loses games cannot pass for
    // a fast one.
    auto find_games = [&] {
        if (scan_installed_games(pc.system).size() != steam_games + epic_games + gog_games)
            state.SkipWithError("the scan missed games");
    };
    // The paths are collected beforehand, so the comparison has the reading in it but not the walk
    // through the folders.
    std::vector<Path> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(pc.root()))
        if (entry.is_regular_file())
            files.push_back(entry.path());
    auto read_files = [&] {
        // Without this the compiler could drop a read whose result nobody uses.
        for (const auto& file : files)
            benchmark::DoNotOptimize(read_file(file));
    };
    measure_beside(state, find_games, 4, "merely reading the files", read_files);
}
BENCHMARK(scan)->Name("scan of 2,000 installed games")->Iterations(30)->Unit(benchmark::kMillisecond);

}

}
