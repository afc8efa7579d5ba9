#include "crypto/minisign.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "crypto/trusted_keys.h"

namespace pexlo::crypto {

namespace {

// The minisign tool makes the keys and signatures, and is the judge of every changed one.
class Minisign : public testing::Test {
protected:
    Minisign()
    {
        EXPECT_TRUE(replace_file(folder / "file", content));
        EXPECT_TRUE(tool("-G -W -p key.pub -s key"));
        EXPECT_TRUE(tool("-G -W -p other.pub -s other"));
    }

    bool tool(const std::string& arguments)
    {
        auto command = "cd '" + folder.path().string() + "' && minisign " + arguments + " >/dev/null 2>&1";
        return std::system(command.c_str()) == 0;
    }
    std::string text(std::string_view name) { return read_file(folder / name).value(); }
    std::string signature(const std::string& options)
    {
        EXPECT_TRUE(tool("-S -m file -x made " + options));
        return text("made");
    }

    void expect(bool holds, const std::string& signature, const std::string& bytes, const char* what)
    {
        SCOPED_TRACE(what);
        ASSERT_TRUE(replace_file(folder / "tried", bytes));
        ASSERT_TRUE(replace_file(folder / "tried.minisig", signature));
        auto key = MinisignKey::read(text("key.pub")).value();
        EXPECT_EQ(tool("-V -p key.pub -m tried"), holds);
        EXPECT_EQ(key.signed_bytes(signature, bytes), holds);
        EXPECT_EQ(key.signed_file(signature, folder / "tried"), holds);
    }

    TemporaryFolder folder;
    const std::string content = std::string(600'000, 'x') + "the end";
};

std::string with_line(const std::string& text, std::size_t place, const std::string& line)
{
    std::string out;
    auto lines = split(text, '\n');
    for (std::size_t i = 0; i < 4; ++i)
        out += (i == place ? line : std::string(lines[i])) + "\n";
    return out;
}

std::string with_byte_changed(const std::string& text, std::size_t line, std::size_t place, char change = 1)
{
    auto bytes = base64_decode(split(text, '\n')[line]).value();
    bytes[place] ^= change;
    return with_line(text, line, base64_encode(bytes));
}

}

TEST_F(Minisign, AgreesWithTheTool)
{
    auto good = signature("-s key"), legacy = signature("-s key -l");
    expect(true, good, content, "as signed");
    expect(true, legacy, content, "the older form");
    expect(true, with_line(good, 0, "untrusted comment: anything\r"), content, "another untrusted comment");
    expect(true, good.substr(0, good.size() - 1), content, "no last line end");

    expect(false, good, content + " ", "a longer file");
    expect(false, legacy, content.substr(1), "a shorter file, the older form");
    expect(false, signature("-s other"), content, "another key");
    expect(false, with_line(good, 2, "trusted comment: something else"), content, "another trusted comment");
    expect(false, with_line(good, 0, "comment"), content, "no untrusted comment");
    expect(false, with_byte_changed(good, 1, 0), content, "an unknown algorithm");
    expect(false, with_byte_changed(good, 1, 1, 'D' ^ 'd'), content, "passed off as the older form");
    expect(false, with_byte_changed(good, 1, 5), content, "another key's id");
    expect(false, with_byte_changed(good, 1, 40), content, "a changed signature");
    expect(false, with_byte_changed(good, 3, 40), content, "a changed signature of the comment");
    expect(false, good.substr(0, good.find("\ntrusted") + 1), content, "two lines only");
    expect(false, "", content, "nothing");
}

TEST_F(Minisign, TellsWhenItWasSigned)
{
    auto key = MinisignKey::read(text("key.pub")).value();
    auto now = std::time(nullptr);
    EXPECT_NEAR(static_cast<double>(key.signing_time(signature("-s key")).value()), now, 600);
    EXPECT_EQ(key.signing_time(signature("-s key -t 'file:a\ttimestamp:17'")), 17);
    EXPECT_EQ(key.signing_time(signature("-s key -t 'the first one'")), 0);
    EXPECT_FALSE(key.signing_time(with_line(signature("-s key"), 2, "trusted comment: timestamp:17")));
    EXPECT_FALSE(key.signing_time(signature("-s other")));
}

TEST_F(Minisign, TheEnvironmentNamesTheKeysAndAnUnreadableOneIsNone)
{
    setenv("PEXLO_UPDATE_KEY", text("key.pub").c_str(), 1);
    setenv("PEXLO_SHOP_KEY", base64_encode(std::string(32, 'k')).c_str(), 1);
    EXPECT_TRUE(update_key().value().signed_bytes(signature("-s key"), content));
    EXPECT_FALSE(update_key().value().signed_file(signature("-s key"), folder / "missing"));
    EXPECT_EQ(shop_key(), std::string(32, 'k'));
    // The build's setting keeps only the key's own line.
    EXPECT_TRUE(MinisignKey::read(split(text("key.pub"), '\n')[1]));

    for (auto unreadable : {"", "a2V5", "untrusted comment: only"}) {
        setenv("PEXLO_UPDATE_KEY", unreadable, 1);
        setenv("PEXLO_SHOP_KEY", unreadable, 1);
        EXPECT_FALSE(update_key()) << unreadable;
        EXPECT_FALSE(shop_key()) << unreadable;
    }
}

}
