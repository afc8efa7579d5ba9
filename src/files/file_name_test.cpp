/*
 * Compares sanitize_file_name with a table of titles and the names they should give.
 */
#include "files/file_name.h"

#include <gtest/gtest.h>

namespace pexlo {

TEST(FileName, KeepsWhatEverySystemAllows)
{
    // The bytes c2 85 are one control character, U+0085. The last two titles meet the limit of 60
    // at a space and at a two-byte letter: characters count, not bytes.
    const std::pair<std::string, std::string> cases[] = {
        {"  Space:Quest\t<Beta>?  ", "Space Quest Beta"},
        {"Ōkami's tale\xc2\x85#2", "Ōkami's tale #2"},
        {"../../etc", "etc"},
        {".drumlin//2", "drumlin 2"},
        {"..", ""},
        {"./..", ""},
        {"<|>\n", ""},
        {std::string(59, 'a') + " b", std::string(59, 'a')},
        {std::string(59, 'a') + "éé", std::string(59, 'a') + "é"},
    };
    for (const auto& [title, name] : cases)
        EXPECT_EQ(sanitize_file_name(title), name) << title;
}

}
