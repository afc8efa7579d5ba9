// What is hard to bring about in the running program; tests/shop.test.mjs has the rest.
#include <gmock/gmock.h>

#include "base/folder.h"
#include "shop/release.h"
#include "shop/swap.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

BuildManifest manifest_of(const std::vector<std::string>& paths)
{
    BuildManifest manifest{.format = 1, .app = "fern", .launch = {.exe = paths.front()}};
    for (const auto& path : paths)
        manifest.files.push_back({path, 5, std::string(64, 'a'), {{std::string(64, 'b'), 5, 40}}});
    return manifest;
}

void lay(const Path& folder, const Files& files)
{
    for (const auto& [path, content] : files)
        ASSERT_TRUE(create_file(folder / path, content));
}

Files files_in(const Path& folder)
{
    Files files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file())
            files[entry.path().lexically_relative(folder).string()] = *read_file(entry.path());
    return files;
}

// Version 1 is installed and has been played; version 2 is staged.
struct Update {
    Update()
    {
        lay(folder.path, {{"run", "1"}, {"data/map", "1"}, {"data/mine", "mod"}, {"saves/one", "save"}});
        lay(folder.staged(), {{"run", "2"}, {"data/map", "2"}});
        EXPECT_TRUE(ledger.change([](ShopState& state) { state.installed["fern"].version = "1"; }));
    }
    std::string version() const { return ledger.state().installed["fern"].version; }

    TemporaryFolder place;
    ShopLedger ledger{place / "own"};
    Path games = place / "games";
    GameFolder folder{games / "fern"};
    SwapNote note{folder.path.string(),
                  {.version = "2"},
                  to_json(manifest_of({"run", "data/map"})),
                  {"run", "data/map"}};
};

const Files updated = {
    {"fern/run", "2"}, {"fern/data/map", "2"}, {"fern/data/mine", "mod"}, {"fern/saves/one", "save"}};

}

TEST(Manifest, PathsStayInsideAndApart)
{
    EXPECT_TRUE(check_manifest(manifest_of({"run", "data/a", "data/..b", "data.b", "Ü/ü"})));
    for (const auto* path : {"", "/etc/x", "../x", "a/../../x", "a/./b", "a//b", "a/", "a\\b", "c:x", "a\nb",
                             "a\u0085", "RUN", "Run/x", "data", "ü/Ü"})
        EXPECT_FALSE(check_manifest(manifest_of({"run", "data/a", "Ü/ü", path}))) << path;
}

TEST(Manifest, LaunchAndSizesAreChecked)
{
    void (*faults[])(BuildManifest&) = {
        [](BuildManifest& m) { m.launch.exe = "other"; },
        [](BuildManifest& m) { m.launch.workdir = ".."; },
        [](BuildManifest& m) { m.files[0].size = 6; },
        [](BuildManifest& m) { m.files[0].sha256 = std::string(64, 'A'); },
        [](BuildManifest& m) { m.files[0].chunks[0].id.replace(0, 3, "../"); },
        [](BuildManifest& m) { m.files[0].size = m.files[0].chunks[0].size = (16 << 20) + 1; },
        [](BuildManifest& m) { m.files[0].chunks[0].stored = (17 << 20) + 1; },
    };
    for (auto& fault : faults) {
        auto manifest = manifest_of({"run"});
        fault(manifest);
        EXPECT_FALSE(check_manifest(manifest)) << to_json(manifest);
    }
}

TEST(Swap, GoesOnFromWhereverItWasCut)
{
    for (int steps = 0; steps <= 5; ++steps) {
        Update update;
        const auto& folder = update.folder;
        ASSERT_TRUE(replace_file(swap_note_file(update.ledger, "fern"), to_json(update.note)));
        if (steps >= 1)
            fs::rename(folder.path, folder.previous());
        if (steps >= 2)
            fs::rename(folder.staged(), folder.path);
        if (steps >= 3)
            fs::rename(folder.previous() / "saves", folder.path / "saves");
        if (steps >= 4)
            fs::rename(folder.previous() / "data/mine", folder.path / "data/mine");
        if (steps >= 5)
            fs::remove(folder.previous() / "run");

        finish_interrupted_swaps(update.ledger);
        EXPECT_EQ(files_in(update.games), updated) << steps;
        EXPECT_EQ(update.version(), "2");
        EXPECT_TRUE(update.ledger.manifest("fern"));
        EXPECT_FALSE(entry_at(swap_note_file(update.ledger, "fern")));
    }
}

TEST(Swap, KeepsWhatCannotBeCarriedOver)
{
    Update update;
    lay(update.folder.path, {{"data/MAP", "the player's"}});
    lay(update.games, {{"fern (old files)/earlier", "kept"}});
    ASSERT_TRUE(swap_in_build_folder(update.ledger, "fern", update.note));
    EXPECT_EQ(read_file(update.games / "fern (old files 2)/data/MAP"), "the player's");
    EXPECT_EQ(read_file(update.games / "fern (old files)/earlier"), "kept");
    EXPECT_EQ(read_file(update.games / "fern/saves/one"), "save");
}

TEST(Swap, IsTakenBackWhenTheStateCannotBeSaved)
{
    Update update;
    auto before = files_in(update.folder.path);
    fs::create_directory(update.ledger.folder() / "state.json.tmp");
    EXPECT_EQ(swap_in_build_folder(update.ledger, "fern", update.note), Result<>(ledger_not_saved()));
    finish_interrupted_swaps(update.ledger);
    EXPECT_EQ(files_in(update.folder.path), before);
    EXPECT_EQ(update.version(), "1");
    EXPECT_FALSE(update.ledger.manifest("fern"));
}

TEST(Removal, FollowsNoLinkAndLeavesThePlayersFiles)
{
    TemporaryFolder place;
    lay(place.path(),
        {{"game/run", "123"}, {"game/art/a", "45"}, {"game/saves/one", "save"}, {"other/map", "x"}});
    fs::create_directory_symlink("../other", place / "game/data");
    EXPECT_EQ(remove_game_files(place / "game", manifest_of({"run", "art/a", "data/map", "gone"})), 5u);
    EXPECT_EQ(files_in(place.path()), (Files{{"game/saves/one", "save"}, {"other/map", "x"}}));
    EXPECT_FALSE(entry_at(place / "game/art"));
}

TEST(Ledger, KeepsAStateThatDoesNotRead)
{
    TemporaryFolder place;
    ShopLedger ledger(place.path());
    const std::string damaged = R"({"floors": {"fern": 7}, "installed": {"fern": {}}})";
    lay(ledger.folder(), {{"state.json", damaged}});
    ASSERT_TRUE(ledger.change([](ShopState& state) { state.floors["moss"] = 1; }));
    EXPECT_EQ(read_file(ledger.folder() / "state.json.bad"), damaged);
    EXPECT_EQ(ledger.state().floors.at("moss"), 1u);
}

}
