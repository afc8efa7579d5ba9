#include "platform/desktop.h"

#include <cstdlib>

#include <gtest/gtest.h>

#include "platform/linux/services.h"

namespace pexlo {

// Started from a console, or after the X server went away: there are no windows, and the program goes on.
TEST(Desktop, WithoutAnXServerHasNoWindows)
{
    setenv("DISPLAY", ":65000", 1);
    auto desktop = linux_desktop();
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(desktop->foreground_process(), std::nullopt);
        EXPECT_EQ(desktop->idle_seconds(), 0);
        EXPECT_EQ(desktop->windows_of(std::vector<ProcessId>{1}, true), 0);
        EXPECT_FALSE(desktop->full_screen());
    }
}

}
