/*
 * Checks the Linux registry against files in Wine's text form that the tests write themselves. The
 * fixture makes a temporary folder and one registry that reads from it; tests write system.reg
 * there and then ask through the public interface. The same registry object stays in use while the
 * file changes, so reading anew is covered as well.
 */
#include "platform/registry.h"

#include <fstream>

#include <gmock/gmock.h>

#include "base/files.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using Root = Registry::Root;

// A raw string, so the backslashes stand as in the file. "Zwei Teile" has no heading of its own,
// and the headings are not in sorted order.
constexpr auto machine = R"(WINE REGISTRY Version 2
;; All keys relative to \\Machine

#arch=win64

[Software\\GOG.com\\Games\\1] 1750000000
#time=1dd9519fefc506c
"path"="C:\\GOG Games\\Dorn\x00f6schen \x2665 \xd83d\xde00"
"quoted"="say \"hi\"\n"
@="own value"
"Version"=dword:0000002a
"Expand"=str(2):"%SystemRoot%\\x"
"Several"=str(7):"one\0002\0\0"
"Odd end"=hex(1):66,00,\
  6f,00,f6,00,00,00
"Bytes"=hex:01,02

[Software\\GOG.com\\Games\\Zwei Teile\\Sub] 1750000000
"path"="C:\\Zwei"

[Software\\GOG.com\\Games\\Zwei] 1750000000

[Software\\GOG.com 2] 1750000000
)";

class RegistryTest : public testing::Test {
protected:
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before the next question.
    void write(std::string_view text) { std::ofstream(pc / "system.reg") << text; }
    std::optional<std::string> game(std::string_view name)
    {
        // Written with other capitals than in the file, so each use also checks that case does not
        // matter.
        return registry->text(Root::LocalMachine, "software\\gog.COM\\games\\1", name);
    }

    // Must stand before `registry`, which needs its path when it is made.
    TemporaryFolder pc;
    std::shared_ptr<Registry> registry = linux_registry(pc.path());
};

}

TEST_F(RegistryTest, ReadsEveryKindOfValueThatWineWrites)
{
    write(machine);
    EXPECT_EQ(game("PATH"), "C:\\GOG Games\\Dornöschen ♥ 😀");
    EXPECT_EQ(game("quoted"), "say \"hi\"\n");
    EXPECT_EQ(game(""), "own value");
    EXPECT_EQ(game("Expand"), "%SystemRoot%\\x");
    // The zero between the two texts stays, those at the end are cut.
    EXPECT_EQ(game("Several"), std::string("one") + '\0' + "2");
    EXPECT_EQ(game("Odd end"), "foö");
    for (const auto* none : {"Version", "Bytes", "missing"})
        EXPECT_EQ(game(none), std::nullopt) << none;
    EXPECT_EQ(registry->number(Root::LocalMachine, "Software\\GOG.com\\Games\\1", "version"), 42);
    EXPECT_EQ(registry->text(Root::CurrentUser, "Software\\GOG.com\\Games\\1", "path"), std::nullopt);
}

TEST_F(RegistryTest, KnowsKeysThatOnlyStandInThePathsOfOthers)
{
    write(machine);
    EXPECT_TRUE(registry->has_key(Root::LocalMachine, "Software\\GOG.com"));
    EXPECT_FALSE(registry->has_key(Root::LocalMachine, "Software\\GOG"));
    EXPECT_THAT(registry->subkeys(Root::LocalMachine, "software\\gog.com\\games"),
                ElementsAre("1", "Zwei", "Zwei Teile"));
    EXPECT_THAT(registry->subkeys(Root::LocalMachine, "Software"), ElementsAre("GOG.com", "GOG.com 2"));
}

TEST_F(RegistryTest, ReadsAgainWhatChanged)
{
    // There is no file yet, which counts as an empty registry.
    EXPECT_EQ(game("path"), std::nullopt);
    write(machine);
    EXPECT_TRUE(game("path"));
    write("[Software\\\\GOG.com\\\\Games\\\\1]\n\"path\"=\"D:\\\\\"\n");
    EXPECT_EQ(game("path"), "D:\\");
}

TEST_F(RegistryTest, LosesNoMoreThanWhatIsDamaged)
{
    std::string text = machine;
    // Cuts the text after every seventh byte, within names, escapes and hex lists too. The two
    // calls on the damaged part only have to return; the whole key behind it must still be found.
    for (std::size_t size = 0; size < text.size(); size += 7) {
        write(text.substr(0, size) + "\n[Software\\\\Whole]\n\"a\"=\"b\"\n");
        registry->subkeys(Root::LocalMachine, "Software\\GOG.com\\Games");
        game("Odd end");
        EXPECT_EQ(registry->text(Root::LocalMachine, "Software\\Whole", "a"), "b") << size;
    }
}

}
