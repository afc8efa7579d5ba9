/*
 * Checks how `Modules` reads its registry from a folder: which add-ons then count as there, and
 * what becomes of a registry that does not parse.
 */
#include "modules/modules.h"

#include <gmock/gmock.h>

namespace pexlo {

TEST(Modules, FeaturesAreThereWhileTheirAddOnIsInstalled)
{
    TemporaryFolder folder;
    ASSERT_TRUE(
        replace_file(folder / "installed.json", R"({"community": {"version": "1.0.0", "name": "Communities",
        "icon": "people", "installedAt": "2026-01-02T03:04:05Z"}})"));
    Modules modules(folder.path());
    EXPECT_TRUE(modules.require("community"));
    EXPECT_FALSE(modules.snapshot().at("community").staff);
    // Part of the program, so `require` lets it pass although the registry does not list it.
    EXPECT_TRUE(modules.require("wishlist"));
    EXPECT_FALSE(modules.is_installed("wishlist"));
    for (auto missing : {"Community", "vault", ""})
        EXPECT_EQ(modules.require(missing).error(), rejected(404).error()) << missing;
}

TEST(Modules, ARegistryThatDoesNotReadIsEmptyAndKept)
{
    TemporaryFolder folder;
    // Unlike the entry above, this one has no icon and no time of installation. The registry then
    // counts as empty, and its text is kept under another name.
    ASSERT_TRUE(
        replace_file(folder / "installed.json", R"({"clips": {"version": "1.0.0", "name": "Clips"}})"));
    EXPECT_FALSE(Modules(folder.path()).is_installed("clips"));
    EXPECT_TRUE(read_file(folder / "installed.json.bad"));
}

}
