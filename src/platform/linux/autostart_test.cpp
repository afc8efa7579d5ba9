/*
 * Checks the login entry that linux_autostart writes below a temporary home: the command in its
 * Exec line, whether a correct entry is left alone, and how is_on reads it back. Both tests work
 * on the real file, so what the environment says about folders and the service matters to them.
 */
#include "platform/autostart.h"

#include <cstdlib>

#include <gmock/gmock.h>

#include "base/files.h"
#include "platform/linux/desktop_entry.h"
#include "platform/linux/services.h"

namespace pexlo {

TEST(Autostart, TheDesktopStartsThisProgramInTheBackground)
{
    // PEXLO_SERVICE ends up in the Exec line, as shown further down, so a value inherited from the
    // shell would spoil the first comparison.
    for (const auto* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "PEXLO_SERVICE", "PEXLO_SERVICE_CA",
                             "PEXLO_PC", "PEXLO_AUTOSTART"})
        unsetenv(name);
    TemporaryFolder home;
    auto entry = home / ".config/autostart/net.pexlo.desktop.desktop";
    auto autostart = linux_autostart(home.path());
    ASSERT_TRUE(autostart->set(true));
    auto program = std::filesystem::read_symlink("/proc/self/exe").string();
    EXPECT_THAT(read_file(entry),
                testing::Optional(testing::HasSubstr("\nExec=\"" + program + "\" --background\n")));

    // A second name for the same inode. Had set(true) put a new file in its place, the entry's
    // count would be 1.
    std::filesystem::create_hard_link(entry, home / "same");
    ASSERT_TRUE(autostart->set(true));
    EXPECT_EQ(std::filesystem::hard_link_count(entry), 2u); // what is right already is not written anew

    setenv("PEXLO_SERVICE", "https://localhost:8443", 1);
    ASSERT_TRUE(autostart->set(true));
    EXPECT_THAT(read_file(entry), testing::Optional(testing::HasSubstr(
                                      "\nExec=env \"PEXLO_SERVICE=https://localhost:8443\" \"" + program)));
    unsetenv("PEXLO_SERVICE");
    ASSERT_TRUE(autostart->set(false));
    EXPECT_FALSE(std::filesystem::exists(entry));

    // A desktop that reads the first word as it stands looks for a program with two signs in its name.
    ASSERT_TRUE(linux_autostart(home.path(), "/opt/100% games/pexlo")->set(true));
    EXPECT_THAT(read_file(entry), testing::Optional(testing::HasSubstr(
                                      "\nExec=env \"/opt/100%% games/pexlo\" --background\n")));
}

TEST(Autostart, KnowsWhatWasChosenInTheDesktopsOwnSettings)
{
    TemporaryFolder home;
    auto entry = home / ".config/autostart/net.pexlo.desktop.desktop";
    auto autostart = linux_autostart(home.path());
    EXPECT_FALSE(autostart->is_on());
    // The second round starts with Hidden=true still in the entry, so set(true) must also mend one
    // that was switched off.
    for (std::string off : {"Hidden=true\n", "X-GNOME-Autostart-enabled=false\n"}) {
        ASSERT_TRUE(autostart->set(true));
        EXPECT_TRUE(autostart->is_on());
        ASSERT_TRUE(replace_file(entry, *read_file(entry) + off));
        EXPECT_FALSE(autostart->is_on());
    }
    std::filesystem::remove(entry); // as on KDE
    EXPECT_FALSE(autostart->is_on());
}

}
