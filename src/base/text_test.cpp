/*
 * Checks the text conversions on small examples, most of them at the edges: wrong lengths, second
 * spellings, white space beyond ASCII and broken UTF-8.
 */
#include "base/text.h"

#include <gmock/gmock.h>

namespace pexlo {

TEST(Text, HexadecimalGoesBothWays)
{
    // The length is given because the first byte is zero, which would end a C string.
    EXPECT_EQ(hex_lower(std::string("\x00\xff\x0a", 3)), "00ff0a");
    EXPECT_EQ(hex_decode("00FFa0"), std::string("\x00\xff\xa0", 3));
    EXPECT_EQ(hex_decode(""), "");
    // "é0" is three bytes long, so it already fails for its odd length.
    for (auto wrong : {"abc", "0g", "é0"})
        EXPECT_EQ(hex_decode(wrong), std::nullopt) << wrong;
}

TEST(Text, AddressesKeepOnlySafeCharacters)
{
    EXPECT_EQ(url_encode("a-b_c.d~e f/é+"), "a-b_c.d%7Ee%20f%2F%C3%A9%2B");
    // The limit counts characters, so a name of pictures is not cut inside one.
    EXPECT_EQ(url_encode_chars("🎮🎮🎮", 2), "%F0%9F%8E%AE%F0%9F%8E%AE");
}

TEST(Text, Base64GoesBothWaysAndRefusesSecondSpellings)
{
    for (auto [bytes, text] :
         {std::pair("", ""), {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xfb\xff", "+/8="}}) {
        EXPECT_EQ(base64_encode(bytes), text);
        EXPECT_EQ(base64_decode(text), bytes);
    }
    EXPECT_EQ(base64url_encode("\xfb\xff"), "-_8");
    EXPECT_EQ(base64url_decode("-_8"), "\xfb\xff");
    // "Zh==" would give the same byte as "Zg==", but leaves bits that are not zero. "Zg" and "+/8"
    // lack the padding that only the URL form does without.
    for (auto wrong : {"Zg", "Zg=", "Zh==", "Z===", "Zm9v\n", "+/8"})
        EXPECT_EQ(base64_decode(wrong), std::nullopt) << wrong;
}

TEST(Text, UnicodeRules)
{
    EXPECT_EQ(keep_alphanumeric("Space-Race 2: Part One"), "SpaceRace2PartOne");
    EXPECT_EQ(keep_alphanumeric("Café™ Ⅷ ½ 🎮 東京"), "CaféⅧ½東京");
    // The root locale lowers İ to an i followed by a combining dot, two characters.
    EXPECT_EQ(to_lower("ÉCOLE İ"), "école i̇");
    EXPECT_EQ(trim("\u00a0\t a b \u3000\n"), "a b");
    EXPECT_EQ(trim(" \u2003 "), "");
    EXPECT_EQ(words(" \u2003 one\t\u00a0two \u3000"), (std::vector<std::string_view>{"one", "two"}));
    EXPECT_EQ(count_chars("né🎮"), 3u);
    EXPECT_EQ(first_chars("né🎮", 2), "né");
    EXPECT_EQ(first_chars("né", 9), "né");
}

TEST(Text, BrokenBytesBecomeReplacementCharacters)
{
    EXPECT_TRUE(is_utf8("né🎮"));
    // Two cut sequences, a surrogate, a byte that UTF-8 never uses and an overlong '/'.
    for (auto broken : {"\xc3", "\xe2\x82", "\xed\xa0\x80", "\xff", "\xc0\xaf"})
        EXPECT_FALSE(is_utf8(broken));
    // The literal is split because the b would otherwise count as a digit of \xff.
    EXPECT_EQ(utf8_lossy("a\xff"
                         "b"),
              "a\uFFFDb");
    EXPECT_EQ(utf8_from_utf16(u"a\xd800"), "a\uFFFD");
    EXPECT_EQ(utf8_from_utf16(u"né🎮"), "né🎮");
}

}
