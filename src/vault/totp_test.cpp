/*
 * Checks the one-time codes from the text of the secret through to the code, the texts that
 * parse_totp_secret has to refuse, and the audit of stored passwords. The codes are compared with
 * published ones, so parsing and computing are tested together. The audit gets its time as an
 * argument and needs no clock.
 */
#include "vault/totp.h"

#include <gmock/gmock.h>

#include "vault/audit.h"

namespace pexlo {

using testing::ElementsAre;

TEST(Totp, GivesTheCodesOfRfc6238)
{
    // "1234567890" again and again, to 20, 32 and 64 bytes.
    std::string ten = "GEZDGNBVGY3TQOJQ", address = "otpauth://totp/Site:me?issuer=Site&Digits=+8&secret=";
    // The sixteen letters make ten bytes, so two groups make 20. "GEZA" adds two bytes to 30, and
    // "GEZDGNA" four to 60; the bits left over are dropped.
    auto sha1 = address + ten + ten;
    auto sha256 = address + ten + ten + ten + "GEZA&algorithm=sha256";
    auto sha512 = address + ten + ten + ten + ten + ten + ten + "GEZDGNA&algorithm=SHA512";
    // The last row is the first key again as a bare text, so the default of six digits applies and
    // the code is the end of "94287082".
    for (auto [secret, time, code, remaining] :
         std::vector<std::tuple<std::string, std::uint64_t, std::string, int>>{
             {sha1, 59, "94287082", 1},
             {sha1, 1111111109, "07081804", 1},
             {sha256, 1234567890, "91819424", 30},
             {sha512, 20000000000, "47863826", 10},
             {" gezd gnbv-gy3t qojq " + ten + "==", 59, "287082", 1}}) {
        auto spec = parse_totp_secret(secret);
        ASSERT_TRUE(spec) << secret;
        EXPECT_EQ(totp_code(*spec, time), (TotpCode{code, std::uint64_t(remaining)})) << secret;
    }
}

TEST(Totp, RefusesWhatWouldGiveWrongCodes)
{
    // "A" holds five bits and so no whole byte, and "1" is no base32 letter.
    for (auto text : {"", "A", "GEZD1", "otpauth://hotp/x?secret=GEZD", "otpauth://totp/x",
                      "otpauth://totp/x?", "otpauth://totp/x?issuer=y"})
        EXPECT_FALSE(parse_totp_secret(text)) << text;
    // The secret before it is good, so the refusal comes from what is added. The empty one leaves
    // a parameter without an equals sign after the "&".
    for (std::string more :
         {"", "digits=9", "digits=6x", "period=0", "period=121", "algorithm=MD5", "secret=!"})
        EXPECT_FALSE(parse_totp_secret("otpauth://totp/x?secret=GEZD&" + more)) << more;
}

TEST(Audit, FindsWeakReusedOldAndMissingPasswords)
{
    std::vector<VaultEntry> entries;
    auto add = [&](std::string id, std::string_view password, std::string changed = "unreadable") {
        entries.push_back({.id = id, .password = Secret::copy_of(password), .passwordChangedAt = changed});
    };
    add("nine", "abcdefghi");
    add("ten", "abcdefghij", "1970-01-01T00:00:01Z");
    add("same letter", "aaaaaaaaaaaaaaaaaaaa");
    add("ten again", "abcdefghij", "1970-01-01T00:00:00Z");
    add("none", "", "1970-01-01T00:00:00Z");
    add("none again", "");
    // Now is 365 days and one second, so "ten", changed at second 1, is exactly 365 days old and
    // not yet reported, while "ten again" is one second past that. Empty passwords are expected
    // under empty alone, and unreadable dates not under old.
    auto report = audit(entries, 365 * 24 * 60 * 60 + 1);
    EXPECT_THAT(report.weak, ElementsAre("nine", "same letter"));
    EXPECT_THAT(report.reused, ElementsAre(ElementsAre("ten", "ten again")));
    EXPECT_THAT(report.old, ElementsAre("ten again"));
    EXPECT_THAT(report.empty, ElementsAre("none", "none again"));
}

}
