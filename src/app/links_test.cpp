#include "app/links.h"

#include <gmock/gmock.h>

#include "core/app_state.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "windows/windows.h"

namespace pexlo {

TEST(Links, TheFirstThatFitsIsOpened)
{
    const std::string server = "11111111-2222-4333-8444-55555555abCD",
                      channel = "66666666-7777-4888-8999-000000000000";
    const auto place = server + "/" + channel;
    const struct {
        std::vector<std::string> arguments;
        std::string opened; // "SERVER/CHANNEL" or an invitation
    } cases[] = {
        {{"/usr/bin/pexlo", "--background"}, ""},
        {{"pexlo://channel/" + place}, place},
        {{" \"pexlo://channel/" + place + "//\" "}, place},
        {{"PEXLO://channel/" + place}, place},
        {{"Pexlo://channel/" + place}, ""},
        {{"pexlo://Channel/" + place}, ""},
        {{"pexlo://channel/" + server}, ""},
        {{"pexlo://channel/" + place + "/more"}, ""},
        {{"pexlo://channel/" + place.substr(1)}, ""},
        {{"pexlo://server/abc", "pexlo://channel/" + place}, place},
        {{"pexlo://channel/" + server, "pexlo://server/a-b_9/"}, "a-b_9"},
        {{"pexlo://server/ab"}, ""},
        {{"pexlo://server/" + std::string(32, 'a')}, std::string(32, 'a')},
        {{"pexlo://server/" + std::string(33, 'a')}, ""},
        {{"pexlo://server/-abc"}, ""},
        {{"pexlo://server/a.bc"}, ""},
    };
    for (const auto& [arguments, opened] : cases) {
        FakeShell shell;
        Core core(shell, Platform(), std::make_shared<ManualClock>(), "1", Path());
        core.app = std::make_shared<AppState>();
        make_windows(core);
        (void)shell.open({.label = "main"});
        EXPECT_EQ(open_links(core, arguments), !opened.empty()) << arguments[0];

        auto waiting = core.app->pending_invite.copy().value_or("");
        if (auto found = core.app->pending_channel.copy())
            waiting += (*found)[0] + "/" + (*found)[1];
        EXPECT_EQ(waiting, opened) << arguments[0];
        EXPECT_EQ(shell.take_events().size(), opened.empty() ? 0U : 1U) << arguments[0];
    }
}

}
