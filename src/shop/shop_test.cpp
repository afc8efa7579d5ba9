// What is hard to bring about in the running program; tests/shop.test.mjs has the rest.
#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/digest.h"
#include "base/folder.h"
#include "base/text.h"
#include "library/library.h"
#include "shell/fake/fake_shell.h"
#include "shop/installation.h"
#include "shop/release.h"
#include "shop/staging.h"
#include "shop/swap.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

// Passes check_manifest as long as its paths do: each file is 5 bytes in one piece of 5, stored as
// 40. The first path is the program, so `paths` must not be empty.
BuildManifest manifest_of(const std::vector<std::string>& paths)
{
    BuildManifest manifest{.format = 1, .app = "fern", .launch = {.exe = paths.front()}};
    for (const auto& path : paths)
        manifest.files.push_back({path, 5, std::string(64, 'a'), {{std::string(64, 'b'), 5, 40}}});
    return manifest;
}

// Sizes and hashes are those of the given contents, so files on disk can be compared with it; the
// piece id is a filler.
BuildManifest build_of(const Files& files)
{
    BuildManifest build{.format = 1, .app = "fern", .launch = {.exe = files.begin()->first}};
    for (const auto& [path, content] : files)
        build.files.push_back({.path = path,
                               .size = content.size(),
                               .sha256 = hex_lower(sha256(content)),
                               .chunks = {{std::string(64, 'b'), std::uint32_t(content.size()), 40}}});
    return build;
}

void lay(const Path& folder, const Files& files)
{
    for (const auto& [path, content] : files)
        ASSERT_TRUE(create_file(folder / path, content));
}

Files files_in(const Path& folder)
{
    Files files;
    // The iterator does not go into linked folders, and empty folders leave no trace in the
    // result. Tests that care about a left-over folder therefore ask entry_at.
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file())
            files[entry.path().lexically_relative(folder).string()] = *read_file(entry.path());
    return files;
}

// The second build drops art/logo and mods/old and changes the other three files.
const Files first_build = {{"art/logo", "1"},
                           {"data/map", "1"},
                           {"mods/old", "1"},
                           {"run", "1"},
                           {"sets", "1"}},
            second_build = {{"data/map", "2"}, {"run", "2"}, {"sets", "2"}};

// The first build is installed and has been played; the second one is staged.
struct Update {
    Update()
    {
        lay(folder.path, first_build);
        // The player has changed `sets`, which both builds have, and art/logo, which the second
        // one lacks. data/mine and saves/one belong to no build.
        for (const auto& [path, content] : Files{{"sets", "loud"}, {"art/logo", "my own"}})
            EXPECT_TRUE(replace_file(folder.path / path, content));
        lay(folder.path, {{"data/mine", "mod"}, {"saves/one", "save"}});
        lay(folder.staged(), second_build);
        EXPECT_TRUE(ledger.change([](ShopState& state) { state.installed["fern"].version = "1"; }));
        auto former = sort_former_files(folder.path, build_of(first_build), build_of(second_build));
        // `holder` is the number of the games folder, by which another folder at the same path is
        // told apart.
        note = {.folder = folder.path.string(),
                .build = {.version = "2", .holder = number_of(games)},
                .manifest = to_json(build_of(second_build)),
                .previous_files = {former.as_built.begin(), former.as_built.end()},
                .changed_files = {former.changed.begin(), former.changed.end()}};
    }
    std::string version() const { return ledger.state().installed["fern"].version; }

    // Members are built in this order and destroyed in reverse: the paths below need `place`, and
    // the temporary folder must outlast the ledger.
    TemporaryFolder place;
    ShopLedger ledger{place / "own"};
    Path games = place / "games";
    GameFolder folder{games / "fern"};
    SwapNote note;
};

// Every wait is over at once.
class HastyClock final : public Clock {
public:
    std::int64_t unix_millis() const override { return 0; }
    Milliseconds uptime() const override { return passed_.load(); }

private:
    void sleep(std::unique_lock<std::mutex>&, Milliseconds deadline, const Bell&) override
    {
        // Time jumps to the deadline, so half an hour of pauses costs nothing while uptime still
        // adds up. The bell is not looked at.
        passed_ = deadline;
    }

    std::atomic<Milliseconds> passed_{Milliseconds(0)};
};

// Paths start at the games folder, so files left beside `fern` would show up too. mods/old is
// gone, `sets` and art/logo stay the player's, and data/map and `run` are the new build's.
const Files updated = {{"fern/art/logo", "my own"}, {"fern/data/map", "2"},     {"fern/data/mine", "mod"},
                       {"fern/run", "2"},           {"fern/saves/one", "save"}, {"fern/sets", "loud"}};

}

TEST(Manifest, PathsStayInsideAndApart)
{
    // Near misses that are allowed: `..b` is a name and no step upwards, and data.b shares just
    // its beginning with the folder data.
    EXPECT_TRUE(check_manifest(manifest_of({"run", "data/a", "data/..b", "data.b", "Ü/ü"})));
    // Each path joins three good ones, so it alone can be at fault. The last ones clash: RUN is
    // `run` in another case, Run/x needs a folder where a file lies, `data` is a folder already,
    // and ü/Ü matches Ü/ü, so case is ignored beyond ASCII too.
    for (const auto* path : {"", "/etc/x", "../x", "a/../../x", "a/./b", "a//b", "a/", "a\\b", "c:x", "a\nb",
                             "a\u0085", "RUN", "Run/x", "data", "ü/Ü"})
        EXPECT_FALSE(check_manifest(manifest_of({"run", "data/a", "Ü/ü", path}))) << path;
}

TEST(Manifest, LaunchAndSizesAreChecked)
{
    // One change each to a manifest that would pass. Size 6 no longer equals its piece of 5, and
    // an id with `../` would lead out of the pieces folder. The limits are crossed by one byte:
    // 16,777,217 for a piece, with the file's size kept equal so that the sum still fits, and
    // 17,825,793 as stored.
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

TEST(Download, WaitsHalfAnHourForTheService)
{
    for (auto away : {Minutes(29), Minutes(600)}) {
        TemporaryFolder place;
        FakeShell shell;
        Core core{shell, Platform(), std::make_shared<HastyClock>(), "1", place.path()};
        auto http = make_fake_api(core);
        auto build = build_of({{"run", "12345"}});
        const auto& piece = build.files[0].chunks[0].id;
        auto addresses = to_json(std::map<std::string, std::string>{{piece, "https://service.test/piece"}});
        int asked = 0;
        bool broke_off = false;
        // The first answer is a 429, the second is cut off after nine characters and does not
        // parse, the third holds the address. Pauses of 1 and 2 seconds lie between them.
        http->answer("POST /store/apps/fern/pieces", [&](const HttpRequest&) {
            if (++asked == 1)
                return HttpAnswer{.status = 429, .body = R"({"message": "Too many requests."})"};
            return HttpAnswer{.status = 200, .body = asked > 2 ? addresses : addresses.substr(0, 9)};
        });
        http->answer("GET /piece", [&](const HttpRequest&) -> std::optional<HttpAnswer> {
            if (core.clock->uptime() < away)
                return std::nullopt;
            // By then the address is no longer good, and the next one only until the line breaks off.
            if (asked == 4 && !std::exchange(broke_off, true))
                return std::nullopt;
            // The address from the third request is refused, the one from the fourth breaks off
            // once and is then refused, and the fifth brings the piece.
            if (asked < 5)
                return HttpAnswer{.status = 403};
            return HttpAnswer{.status = 200, .body = "sealed"};
        });

        GameFolder folder{place / "fern"};
        PieceKey key{Secret::copy_of(base64_encode(std::string(32, 'k')))};
        Staging staging(core, folder, build, PieceOpener::with(key).value(), {});
        ASSERT_TRUE(staging.check(std::nullopt, [](auto) {}));
        auto downloaded = staging.download_missing([](auto) {});
        // The piece is stored as it came: `sealed` would not open, but opening is left to the
        // assembly.
        if (away < Minutes(30))
            EXPECT_EQ(read_file(folder.pieces() / piece), "sealed");
        else
            EXPECT_EQ(downloaded, Result<>(offline()));
        // After 3 seconds for the address, the pauses run 1, 2, 4, 8, 16 and then 32 seconds each:
        // 1,823 seconds until the patience is used up, which together stays below 32 minutes.
        EXPECT_LT(core.clock->uptime(), Minutes(32));
    }
}

TEST(Swap, GoesOnFromWhereverItWasCut)
{
    // Each count leaves the disk one step further along: 0 has just the note, 2 the new build in
    // place, 4 saves and data/mine carried over, 6 a file of the former build deleted. No count
    // moves art/logo, so finishing still has work.
    for (int steps = 0; steps <= 6; ++steps) {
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
        // Replaces the new build's `sets`, because the player's changed file wins.
        if (steps >= 5)
            fs::rename(folder.previous() / "sets", folder.path / "sets");
        if (steps >= 6)
            fs::remove(folder.previous() / "run");

        finish_interrupted_swaps(update.ledger);
        EXPECT_EQ(files_in(update.games), updated) << steps;
        EXPECT_FALSE(entry_at(folder.path / "mods")) << steps;
        EXPECT_EQ(update.version(), "2");
        EXPECT_TRUE(update.ledger.manifest("fern"));
        EXPECT_FALSE(entry_at(swap_note_file(update.ledger, "fern")));
    }
}

TEST(Swap, WaitsForADiskThatIsAwayButNotForAGameThatSomebodyDeleted)
{
    Update update;
    auto elsewhere = update.place / "disk";
    ASSERT_TRUE(replace_file(swap_note_file(update.ledger, "fern"), to_json(update.note)));
    fs::rename(update.games, elsewhere);
    // First nothing is at the path, then an empty folder with another number, as a mount point
    // without its disk would be. Both count as away, and the version stays 1.
    for (bool leaves_a_folder : {false, true}) {
        if (leaves_a_folder)
            fs::create_directory(update.games);
        EXPECT_EQ(finish_interrupted_swap(update.ledger, "fern"), Result<>(disk_is_away()));
        EXPECT_EQ(update.version(), "1");
    }
    fs::remove(update.games);
    fs::rename(elsewhere, update.games);
    EXPECT_TRUE(finish_interrupted_swap(update.ledger, "fern"));
    EXPECT_EQ(files_in(update.games), updated);

    // Now the games folder has the right number and just the game is missing, so it was deleted:
    // the note goes, without an error.
    ASSERT_TRUE(replace_file(swap_note_file(update.ledger, "fern"), to_json(update.note)));
    fs::remove_all(update.folder.path);
    EXPECT_TRUE(finish_interrupted_swap(update.ledger, "fern"));
    EXPECT_FALSE(entry_at(swap_note_file(update.ledger, "fern")));
}

TEST(Swap, AGameThatLeftTheListDoesNotComeBackWithItsDisk)
{
    Update update;
    auto before = files_in(update.games);
    ASSERT_TRUE(replace_file(swap_note_file(update.ledger, "fern"), to_json(update.note)));
    ASSERT_TRUE(take_off_list(update.ledger, "fern"));
    finish_interrupted_swaps(update.ledger);
    EXPECT_FALSE(update.ledger.state().installed.contains("fern"));
    EXPECT_EQ(files_in(update.games), before);
}

TEST(Swap, AChangedProgramOfTheFormerBuildDoesNotTakeTheNewOnesPlace)
{
    Update update;
    ASSERT_TRUE(replace_file(update.folder.path / "run", "#!changed"));
    auto former = sort_former_files(update.folder.path, build_of(first_build), build_of(second_build));
    // `run` is in neither list: it is no longer as built, and it begins as a script, so the new
    // build's program keeps its place. art/logo was changed and has no successor, so it counts as
    // the player's own.
    EXPECT_THAT(former.as_built, testing::ElementsAre("data/map", "mods/old"));
    EXPECT_THAT(former.changed, testing::ElementsAre("sets"));
}

TEST(Swap, KeepsWhatCannotBeCarriedOver)
{
    Update update;
    // data/MAP differs from the new data/map in case alone. It goes to a folder for old files,
    // numbered 2 because the first name is taken, while saves/one is carried over as usual.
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
    // A folder of this name blocks the file through which the state is saved, so the ledger's
    // change fails and the swap has to leave things as they were.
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
    auto game = place / "game";
    Files build = {{"run", "123"}, {"art/a", "45"}, {"sets", "soft"}, {"data/map", "x"}, {"gone", "y"}};
    lay(game, {{"run", "123"}, {"art/a", "45"}, {"sets", "soft"}, {"saves/one", "save"}});
    lay(place / "other", {{"map", "x"}});
    fs::create_directory_symlink("../other", game / "data");
    for (const auto& file : build_of(build).files)
        mark_as_built(game, file);
    // As long as `soft`, so the size does not give the change away.
    ASSERT_TRUE(replace_file(game / "sets", "loud"));

    // 3 bytes of `run` and 2 of art/a. `gone` is missing already, `sets` was changed after its
    // mark, and data/map lies behind a link.
    EXPECT_EQ(remove_game_files(game, build_of(build)), 5u);
    EXPECT_EQ(files_in(place.path()),
              (Files{{"game/saves/one", "save"}, {"game/sets", "loud"}, {"other/map", "x"}}));
    EXPECT_FALSE(entry_at(game / "art"));
}

TEST(Ledger, KeepsAStateThatDoesNotRead)
{
    TemporaryFolder place;
    ShopLedger ledger(place.path());
    // Valid JSON, but fern's entry is empty and does not read as an installed build. The change
    // must not overwrite it without keeping a copy.
    const std::string damaged = R"({"floors": {"fern": 7}, "installed": {"fern": {}}})";
    lay(ledger.folder(), {{"state.json", damaged}});
    ASSERT_TRUE(ledger.change([](ShopState& state) { state.floors["moss"] = 1; }));
    EXPECT_EQ(read_file(ledger.folder() / "state.json.bad"), damaged);
    EXPECT_EQ(ledger.state().floors.at("moss"), 1u);
}

}
