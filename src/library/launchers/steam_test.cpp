// Steam's own formats, and the hours and names that it keeps in them.
#include "library/launchers/steam.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "library/launchers/steam_appinfo.h"
#include "library/launchers/test_pc.h"
#include "library/launchers/vdf.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::Pair;

// As nested text: a=1 b={c=2}
std::string shown(const VdfValue& section)
{
    std::string text;
    for (const auto& [key, value] : section.entries)
        text += (text.empty() ? "" : " ") + key + "=" +
                (value.is_section ? "{" + shown(value) + "}" : value.text);
    return text;
}

// Lowest byte first, as number_at reads it: 258 becomes 02 01 00 00. Bits above the 32nd are
// dropped.
std::string u32(std::uint64_t value)
{
    std::string bytes;
    for (int i = 0; i < 4; ++i, value >>= 8)
        bytes += static_cast<char>(value & 0xff);
    return bytes;
}

// Keys stand in place, or in a table at the end of the file.
class AppInfo {
public:
    explicit AppInfo(bool with_table) : with_table_(with_table) {}

    std::string key(char type, const std::string& name)
    {
        if (!with_table_)
            return type + name + '\0';
        auto known = std::ranges::find(names_, name);
        // Taken before push_back, which may invalidate `known`. For a new name it equals the old
        // count, which is where the name then lands.
        auto index = known - names_.begin();
        if (known == names_.end())
            names_.push_back(name);
        return type + u32(static_cast<std::uint64_t>(index));
    }
    std::string text(const std::string& name, const std::string& value)
    {
        // The zero is added as a character; as part of a literal it would be lost.
        return key(1, name) + value + '\0';
    }
    std::string section(const std::string& name, const std::string& content)
    {
        return key(0, name) + content + '\x08';
    }

    void add(std::uint32_t id, const std::string& sections)
    {
        // The last byte closes the level around "appinfo", after the one that section() adds for
        // "appinfo" itself.
        auto values = section("appinfo", key(2, "appid") + u32(id) + sections) + '\x08';
        // The stated size covers the 60 filler bytes and the values, but not the id and size. The
        // filler is not zero, so a reader that took it for values would find no section there.
        entries_ += u32(id) + u32(60 + values.size()) + std::string(60, '\x7f') + values;
    }
    // Call it after the last add(): the table and its offset come from what was gathered until
    // then.
    std::string file() const
    {
        if (!with_table_)
            return u32(0x07564428) + u32(1) + entries_ + u32(0);
        std::string table = u32(names_.size());
        for (const auto& name : names_)
            table += name + '\0';
        // The offset counts the 16 bytes in front of the entries, the entries, and the 4 bytes of
        // the zero id that ends them. The u32(0) after it is the upper half of the eight-byte
        // offset.
        return u32(0x07564429) + u32(1) + u32(16 + entries_.size() + 4) + u32(0) + entries_ + u32(0) + table;
    }

private:
    bool with_table_;
    std::string entries_;
    std::vector<std::string> names_;
};

}

TEST(Vdf, ReadsWholeFilesOnly)
{
    // "none" stands for a refused text. An empty text is not refused: it gives a root without
    // entries.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"\"a\" \"1\" \"A\" \"2\"", "a=1 A=2"},
        {"\xEF\xBB\xBF\"a\"{\"b\"\"1\"\n\t\"c\" { } } // end", "a={b=1 c={}}"},
        {R"("path" "C:\\Games\"x\"\n")", "path=C:\\Games\"x\"\n"},
        {"\"name\" \"cut \xC3\"", "name=cut \xEF\xBF\xBD"}, // a name that was cut inside a letter
        {"\"a\"", "none"},
        {"\"a\" \"1", "none"},
        {"\"a\" \"1\\", "none"},
        {"\"a\" {", "none"},
        {"}", "none"},
        {"{ }", "none"},
        {"#base \"other\"", "none"},
        {"\"a\" / \"1\"", "none"},
    };
    for (const auto& [text, expected] : cases) {
        auto parsed = parse_vdf(text);
        EXPECT_EQ(parsed ? shown(*parsed) : "none", expected) << text;
    }
    // "ID" and "Id" are the same key when case is ignored, and the first one wins. 4294967296 is
    // one more than 32 bits hold, so it must give nothing rather than 0.
    auto parsed = parse_vdf(R"("Root" { "ID" " +7 " "Id" "8" "Flags" "4294967296" "Low" "-3" })");
    const auto* root = find_entry(&*parsed, "rOOT");
    EXPECT_EQ(number_entry<std::uint32_t>(root, "id"), 7);
    EXPECT_EQ(number_entry<std::uint32_t>(root, "flags"), std::nullopt);
    EXPECT_EQ(number_entry<std::uint32_t>(root, "low"), std::nullopt);
    EXPECT_EQ(number_entry<std::int64_t>(root, "low"), -3);
    // "ID" is a text and has no entries, so a search inside it finds nothing.
    EXPECT_EQ(find_entry(find_entry(root, "id"), "id"), nullptr);
}

TEST(SteamAppInfo, NamesTheWantedAppsInBothVersions)
{
    for (bool with_table : {false, true}) {
        AppInfo info(with_table);
        auto nested = info.text("name", "not this one");
        // "extended" is skipped at depth 0, so the 24th "deeper" inside it reaches depth 24, where
        // skip() gives up. App 30 is then lost although its "common" follows.
        for (int depth = 0; depth < 24; ++depth)
            nested = info.section("deeper", nested);
        auto too_deep = info.section("deeper", nested);
        // The "name" inside "more" must be skipped with its section and not be taken for the app's
        // own.
        auto common = [&](const std::string& name) {
            return info.section("common", info.text("type", "Game") +
                                              info.section("more", info.text("name", "x")) +
                                              info.text("name", name));
        };
        info.add(10, info.section("extended", info.text("name", "x")) + common(" One \xff"));
        info.add(20, common("Not wanted"));
        info.add(30, info.section("extended", too_deep) + common("Too deep"));
        // skip() does not know type 9, so this entry breaks before its "common". App 50 behind it
        // must still be read, since the next entry is found by size.
        info.add(40, info.key(9, "odd") + common("Odd value"));
        info.add(50, common("Five"));
        // The name is empty once trimmed, so the app is left out.
        info.add(60, common(" "));

        auto apps = read_appinfo(info.file(), {10, 30, 40, 50, 60});
        // Apps 10 and 50 remain: 20 was not asked for, and 30, 40 and 60 give no entry.
        ASSERT_EQ(apps.size(), 2);
        EXPECT_EQ(apps[10].name, "One \xEF\xBF\xBD");
        EXPECT_EQ(apps[10].type, "Game");
        EXPECT_EQ(apps[50].name, "Five");

        auto file = info.file();
        // The first byte carries the version, and 0x27 is neither of the two that are read.
        file[0] = 0x27;
        EXPECT_TRUE(read_appinfo(file, {10}).empty());
    }
}

TEST(Steam, KeepsTheHoursOfWhoeverPlayedLongest)
{
    TestPc pc;
    auto steam = std::string("C:\\Program Files\\Steam\\");
    // Doubled braces are how fmt writes single ones. Calling this again for the same user replaces
    // that user's file.
    auto user = [&](std::string_view name, std::string_view apps) {
        pc.file(
            fmt::format("{}userdata\\{}\\config\\localconfig.vdf", steam, name),
            fmt::format(
                R"("UserLocalConfigStore" {{ "software" {{ "Valve" {{ "steam" {{ "Apps" {{ {} }} }} }} }} }})",
                apps));
    };
    user(
        "1",
        R"("10" { "Playtime" "120" "LastPlayed" "500" } "20" { "Playtime" "-4" } "30" { "LastPlayed" "9" })");
    user("2",
         R"("10" { "Playtime" "300" } "40" { "Playtime" "many" "LastPlayed" "0" } "50" { "Playtime" "1" })");
    // A file that breaks off must not cost the hours of the other users.
    user("3", "\"10\" {");
    // App 10 takes its 300 minutes from user 2 and its date from user 1, so the two are judged
    // apart. Apps 20 and 40 have neither usable minutes nor a usable date and are missing, while a
    // date alone is enough for 30.
    auto expected = ElementsAre(Pair("10", SteamPlay{300, 500}), Pair("30", SteamPlay{0, 9}),
                                Pair("50", SteamPlay{1, {}}));
    EXPECT_THAT(read_steam_local_config(pc.system), expected);

    user("2", R"("10" { "Playtime" "301" })");
    EXPECT_EQ(read_steam_local_config(pc.system)["10"].minutes, 301);
}

TEST(Steam, RemembersGamesThatWerePlayedAndAreNoLongerInstalled)
{
    TestPc pc;
    auto steam = std::string("C:\\Program Files\\Steam\\");
    AppInfo info(true);
    for (auto [id, name, type] : {std::tuple{10, "Old Game", "GAME"},
                                  {20, "Old Demo", "Demo"},
                                  {30, "Editor", "Tool"},
                                  {40, "Proton 7.0", "Game"},
                                  {50, "Never played", "Game"}})
        info.add(static_cast<std::uint32_t>(id),
                 info.section("common", info.text("name", name) + info.text("type", type)));
    pc.file(steam + "appcache\\appinfo.vdf", info.file());
    // Names alone make no game: nobody has played yet.
    EXPECT_TRUE(steam_owned_games(pc.system).empty());

    std::string apps;
    // App 50 gets no hours, so it must stay out although its name is known.
    for (int id : {10, 20, 30, 40})
        apps += fmt::format("\"{}\" {{ \"Playtime\" \"5\" }}", id);
    pc.file(steam + "userdata\\1\\config\\localconfig.vdf",
            R"("UserLocalConfigStore" { "Software" { "Valve" { "Steam" { "apps" { )" + apps + " } } } } }");
    std::vector<std::string> owned;
    // The folder is appended so that a game that came with one would fail the comparison.
    for (const auto& game : steam_owned_games(pc.system))
        owned.push_back(game.key() + " " + game.name + game.install_dir);
    // The type "GAME" counts whatever its case, and demos count as well. "Editor" is left out as a
    // tool, and "Proton 7.0" although its type says "Game".
    EXPECT_THAT(owned, ElementsAre("STEAM:10 Old Game", "STEAM:20 Old Demo"));
}

TEST(Steam, IsFoundInItsSandboxesAndBehindAnEmptyFolder)
{
    for (const auto* place :
         {".var/app/com.valvesoftware.Steam/.local/share/Steam", "snap/steam/common/.local/share/Steam"}) {
        TestPc pc;
        // This folder exists but has no "steamapps", so it must not come before the one that does.
        pc.folder("C:\\Program Files (x86)\\Steam");
        auto steam = pc.system.folders->home() / place;
        std::filesystem::create_directories(steam / "steamapps");
        EXPECT_EQ(steam_install_dirs(pc.system).at(0), pc.system.drives->to_windows(steam));
    }
}

}
