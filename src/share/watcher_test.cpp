#include "share/share.h"

#include <gmock/gmock.h>

#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ShareWatcherTest : public testing::Test {
protected:
    ShareWatcherTest()
    {
        core.windows = std::make_shared<Windows>(core);
        make_share(core);
        auto& watcher = core.share->watcher;
        core.store = Store::open(system.folders->data() / "pexlo.db").value();
        watcher.restart_browser = [this](const BrowserMarker& marker) { return restore("restart ", marker); };
        watcher.restore_closed_browser = [this](const BrowserMarker& marker) {
            return restore("restore ", marker);
        };
        save_browser_accel(core, {{"edge", "C:\\a", true}, {"opera", "C:\\b", true}});
        begin_share(core);
        clock->await_sleepers(1);
    }

    void pass_seconds(int seconds)
    {
        for (; seconds > 0; --seconds) {
            clock->advance(Seconds(1));
            clock->await_sleepers(1);
        }
    }
    bool restore(std::string how, const BrowserMarker& marker)
    {
        done.push_back(how + marker.browser);
        return marker.browser != stubborn;
    }

    FakeSystem system;
    FakeShell shell;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::vector<std::string> done;
    std::string stubborn = "opera";
    Core core{shell, system.platform(), clock, "1", system.folders->data()};
};

}

TEST_F(ShareWatcherTest, BrowsersGetTheirSettingBack)
{
    core.share->watcher.share_began();
    clock->await_sleepers(1);
    pass_seconds(60);
    EXPECT_THAT(done, IsEmpty()) << "not while their windows may be shared";
    core.share->watcher.share_ended();
    clock->await_sleepers(1);
    EXPECT_THAT(std::exchange(done, {}), ElementsAre("restart edge", "restart opera"));

    // What did not work is tried again, without disturbing a browser in use.
    stubborn = "";
    pass_seconds(19);
    EXPECT_THAT(done, IsEmpty());
    pass_seconds(1);
    EXPECT_THAT(done, ElementsAre("restore opera"));
    EXPECT_THAT(load_browser_accel(core), IsEmpty());
    pass_seconds(60);
    EXPECT_THAT(done, ElementsAre("restore opera"));
}

TEST_F(ShareWatcherTest, ClosingTheMainWindowRestoresBrowsersThoughNothingWasShared)
{
    shell.on_window_event = [this](WindowEvent& event) { core.windows->handle(event); };
    shell.open({.label = "main"}).value()->destroy();
    clock->await_sleepers(1);
    EXPECT_THAT(done, ElementsAre("restart edge", "restart opera"));
}

}
