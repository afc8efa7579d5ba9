#include "platform/linux/openers.h"

#include <cstdlib>

#include <fmt/format.h>
#include <glib.h>
#include <gtest/gtest.h>

namespace pexlo {

namespace {

// GLib asks only once where this user's entries lie, so before any test does.
struct Menu {
    Menu()
    {
        const char* before = std::getenv("XDG_DATA_HOME");
        setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
        g_get_user_data_dir();
        before ? setenv("XDG_DATA_HOME", before, 1) : unsetenv("XDG_DATA_HOME");
    }
    void offer(const Path& program, std::string_view rest, std::string_view before = "") const
    {
        auto text = fmt::format("[Desktop Entry]\nType=Application\nName=One\nExec={}{} %U\n{}\n", before,
                                program.string(), rest);
        std::filesystem::create_directories(folder.path() / "applications");
        ASSERT_TRUE(
            replace_file(folder.path() / "applications" / (program.filename().string() + ".desktop"), text));
        std::filesystem::create_directories(program.parent_path());
        ASSERT_TRUE(replace_file(program, "#!/bin/sh\n"));
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }

    TemporaryFolder folder;
} menu;

}

TEST(Openers, AreWhatTheMenuOffersForAddressesAndFiles)
{
    auto place = std::filesystem::canonical(menu.folder.path()) / "opt";
    constexpr auto* opens = "MimeType=x-scheme-handler/https;text/plain;";
    menu.offer(place / "browser/browser", opens);
    setenv("PATH", fmt::format("{}:{}", std::getenv("PATH"), (place / "bin").string()).c_str(), 1);
    menu.offer(place / "bin/editor", opens, "env A=b ");
    menu.offer(place / "emulator/emulator", fmt::format("{}\nCategories=System;Emulator;", opens));
    menu.offer(place / "game/game", fmt::format("{}\nCategories=Game;", opens));
    menu.offer(place / "engine/engine", fmt::format("{}\nNoDisplay=true", opens)); // it has no categories
    menu.offer(place / "tool/tool", "Categories=Development;");
    menu.offer(place / "terminal/terminal", "Categories=System;TerminalEmulator;");

    Openers openers;
    for (const auto* program :
         {"browser/browser", "browser/browser-bin", "bin/editor", "lib/editor", "terminal/terminal"})
        EXPECT_TRUE(openers.include(place / program)) << program;
    for (const auto* program :
         {"emulator/emulator", "game/game", "engine/engine", "tool/tool", "bin/other", "lib/browser"})
        EXPECT_FALSE(openers.include(place / program)) << program;
}

}
