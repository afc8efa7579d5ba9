/*
 * Checks that times are written and read correctly at the borders of the calendar and come back
 * unchanged, and also how identifiers and user names are checked.
 */
#include "base/time.h"

#include <gtest/gtest.h>

#include "base/argument.h"

namespace pexlo {

TEST(Time, IsWrittenInUtcForEveryYear)
{
    struct Case {
        std::int64_t seconds;
        const char* text;
    };
    // The pairs of neighbouring seconds lie on borders: the start of 1970, the start of year 0,
    // where the sign appears, and the last second that can be written. The extreme integers must
    // give an empty text without overflow.
    for (auto [seconds, text] : {Case{0, "1970-01-01T00:00:00Z"},
                                 {-1, "1969-12-31T23:59:59Z"},
                                 {951782400, "2000-02-29T00:00:00Z"},
                                 {-62167219200, "0000-01-01T00:00:00Z"},
                                 {-62167219201, "-0001-12-31T23:59:59Z"},
                                 {253402300800, "+10000-01-01T00:00:00Z"},
                                 {8210298412799, "+262143-12-31T23:59:59Z"},
                                 {8210298412800, ""},
                                 {INT64_MAX, ""},
                                 {INT64_MIN, ""}})
        EXPECT_EQ(unix_to_rfc3339_utc(seconds), text);
}

TEST(Time, IsReadWithItsOffset)
{
    for (auto [text, seconds] : {std::pair("1970-01-01T01:00:00+01:00", 0),
                                 {"1970-01-01 00:00:10z", 10},
                                 {"1970-01-01T00:00:10.999Z", 10},
                                 {"1969-12-31T22:30:00-01:30", 0}})
        EXPECT_EQ(parse_rfc3339_secs(text), seconds) << text;
    // Among these are a missing offset, a space at the end, a day and a month that do not exist,
    // hour 24 and a fraction without digits.
    for (auto wrong : {"1970-01-01", "1970-01-01T00:00:00", "1970-01-01T00:00:00Z ", "1970-02-30T00:00:00Z",
                       "1970-13-01T00:00:00Z", "1970-01-01T24:00:00Z", "1970-01-01T00:00:00.Z", ""})
        EXPECT_EQ(parse_rfc3339_secs(wrong), std::nullopt) << wrong;
}

// Covers the years 0 to 9999, since the parser takes exactly four digits and no sign.
TEST(Time, ComesBackAsItWasWritten)
{
    // A step that meets every month, leap days and all times of day.
    for (std::int64_t seconds = -62167219200; seconds < 253402300800; seconds += 86400 * 17 + 12345)
        ASSERT_EQ(parse_rfc3339_secs(unix_to_rfc3339_utc(seconds)), seconds);
}

TEST(Argument, IdentifiersAndNames)
{
    EXPECT_TRUE(is_uuid_text("123e4567-e89b-12d3-A456-426614174000"));
    // The first has the right length but a hyphen in the wrong place, the second a letter that is
    // not hexadecimal, the third one digit too many.
    for (auto wrong : {"123e4567e-89b-12d3-a456-426614174000", "123e4567-e89b-12d3-a456-42661417400g",
                       "123e4567-e89b-12d3-a456-4266141740000", ""})
        EXPECT_FALSE(is_uuid_text(wrong)) << wrong;

    for (auto right : {"abc", "sam_07", "abcdefghijklmnopqrstuvwx"})
        EXPECT_TRUE(validate_username(right)) << right;
    // The first two are just outside the permitted lengths, 3 to 24 letters.
    for (auto wrong : {"ab", "abcdefghijklmnopqrstuvwxy", "Abc", "a-b", "a b", "éa"})
        EXPECT_EQ(validate_username(wrong).error().text(), "rejected:400") << wrong;
}

}
