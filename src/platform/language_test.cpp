#include "platform/language.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pexlo {

TEST(Language, DatesFollowTheFirstVariableThatSaysHow)
{
    struct Case {
        const char *all, *time, *lang, *expected;
    };
    const Case cases[] = {
        {"", "de_DE.UTF-8", "en_US.UTF-8", "de-DE"},
        {"", "", "de_DE.UTF-8", "de-DE"},
        {"de_AT", "en_US.UTF-8", "en_US.UTF-8", "de-AT"},
        {"", "de_DE@euro", "", "de-DE"},
        {"", "sr_RS.UTF-8@latin", "", "sr-Latn-RS"},
        {"", "en_DK.UTF-8", "", "en-DK"},
        {"", "C", "", ""},
        {"", "C.UTF-8", "", ""},
        {"", "POSIX", "", ""},
        {"", "german", "", ""},
        {"", "test_DE", "", ""},
        {"", "de_DEU", "", ""},
        {"", "_DE", "", ""},
        {"", "", "", ""},
    };
    for (auto [all, time, lang, expected] : cases) {
        setenv("LC_ALL", all, 1);
        setenv("LC_TIME", time, 1);
        setenv("LANG", lang, 1);
        EXPECT_EQ(desktop_dates(), expected) << all << ", " << time << ", " << lang;
    }
    for (auto name : {"LC_ALL", "LC_TIME", "LANG"})
        unsetenv(name);
}

}
