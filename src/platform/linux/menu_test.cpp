#include "platform/linux/menu.h"

#include <cstdlib>

#include <fmt/format.h>
#include <glib.h>
#include <gtest/gtest.h>

namespace pexlo {

namespace {

// GLib asks only once where this user's entries lie, so before any test does.
struct Desk {
    Desk()
    {
        const char* before = std::getenv("XDG_DATA_HOME");
        setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
        g_get_user_data_dir();
        before ? setenv("XDG_DATA_HOME", before, 1) : unsetenv("XDG_DATA_HOME");
    }
    void offer(const Path& program, std::string_view rest, std::string_view before = "") const
    {
        auto name = program.filename().string();
        auto entry = fmt::format("[Desktop Entry]\nType=Application\nName=One\nExec={}{} %U\n{}\n", before,
                                 program.string(), rest);
        ASSERT_TRUE(replace_file(folder.path() / "applications" / (name + ".desktop"), entry));
        ASSERT_TRUE(replace_file(program, fmt::format("#!/bin/sh\nexec \"$HERE/{}-bin\"\n", name)));
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }

    TemporaryFolder folder;
} desk;

}

TEST(Menu, TellsEmulatorsAndWhatOpensAddressesAndFiles)
{
    using enum Processes::Offered;
    auto place = std::filesystem::canonical(desk.folder.path()) / "opt";
    const std::string opens = "MimeType=x-scheme-handler/https;text/plain;\nCategories=";
    setenv("PATH", fmt::format("{}:{}", std::getenv("PATH"), (place / "bin").string()).c_str(), 1);
    desk.offer(place / "browser/browser", opens + "Network;");
    desk.offer(place / "bin/editor", opens + "Utility;", "/usr/bin/env -u A B=c ");
    desk.offer(place / "onion/start", opens + "Network;", "sh -c 'true || \"$0\" --new' ");
    desk.offer(place / "chat/chat.js", opens + "Network;", "sleep "); // in place of Node
    desk.offer(place / "terminal/terminal", "Categories=System;TerminalEmulator;");
    desk.offer(place / "emulator/emulator", opens + "System;Emulator;");
    desk.offer(place / "invited/invited",
               opens + "Chat;Games;\nNoDisplay=true"); // as games write it themselves
    desk.offer(place / "packed/packed", "MimeType=x-scheme-handler/packed;\nCategories=Utility;");
    desk.offer(place / "engine/engine", "MimeType=text/plain;");
    desk.offer(place / "tool/tool", "Categories=Development;");

    const std::tuple<const char*, Processes::Offered> cases[] = {
        {"browser/browser", ToOpenThings},
        {"browser/browser-bin", ToOpenThings},
        {"browser/other", No},
        {"bin/editor", ToOpenThings},
        {"lib/editor/program/writer", ToOpenThings},
        {"bin/other", No},
        {"onion/start-bin", ToOpenThings},
        {"/usr/bin/sleep", No},
        {"terminal/terminal", ToOpenThings},
        {"emulator/emulator", AsEmulator},
        {"invited/invited-bin", No},
        {"packed/packed", No},
        {"engine/engine", No},
        {"tool/tool", No},
    };
    Menu menu;
    for (const auto& [program, offered] : cases)
        EXPECT_EQ(menu.offered(place / program), offered) << program;
}

}
