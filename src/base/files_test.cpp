#include "base/files.h"

#include <sys/stat.h>

#include <gtest/gtest.h>

#include "base/secret.h"

namespace pexlo {

TEST(Files, AreReplacedWholeAndPrivate)
{
    TemporaryFolder folder;
    auto file = folder / "new" / "state.json";
    ASSERT_TRUE(replace_file(file, "one"));
    ASSERT_TRUE(replace_file(file, "two"));
    EXPECT_EQ(read_file(file), "two");
    EXPECT_EQ(read_file(file, 2), std::nullopt);
    EXPECT_EQ(read_file(folder.path()), std::nullopt);
    struct stat facts;
    ASSERT_EQ(stat(file.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);
    EXPECT_FALSE(std::filesystem::exists(folder / "new" / "state.json.tmp"));
}

TEST(Files, AFailedReplacementLeavesTheOldFile)
{
    TemporaryFolder folder;
    // A folder in the place of the file to write beside it makes the writing fail, for root too.
    std::filesystem::create_directories(folder / "state.json.tmp");
    ASSERT_TRUE(replace_file(folder / "other", "kept"));
    std::filesystem::rename(folder / "other", folder / "state.json");
    EXPECT_FALSE(replace_file(folder / "state.json", "lost"));
    EXPECT_EQ(read_file(folder / "state.json"), "kept");
}

TEST(Secret, WipesWhatItTookOver)
{
    for (auto text : {std::string("short"), std::string(100, 'x')}) {
        auto* bytes = text.data();
        auto size = text.size();
        Secret secret(std::move(text));
        EXPECT_EQ(secret.size(), size);
        EXPECT_EQ(std::string_view(bytes, size), std::string(size, '\0'));
        auto copy = secret.copy();
        EXPECT_EQ(copy, secret);
        EXPECT_FALSE(copy == Secret::copy_of("other"));
    }
}

}
