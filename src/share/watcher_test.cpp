#include "share/share.h"

#include <set>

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
        // Must come after make_share(), which sets the real function. A browser counts as done
        // once it is no longer in `running`.
        watcher.restore_closed_browser = [this](const BrowserMarker& marker) {
            tried.push_back(marker.browser);
            return !running.contains(marker.browser);
        };
        // Saved before the loop begins, so that its very first pass finds both markers.
        save_browser_accel(core, {{"edge", "C:\\a", true}, {"opera", "C:\\b", true}});
        begin_share(core);
        clock->await_sleepers(1);
    }

    // Goes second by second and waits for the watcher after each, so that it wakes exactly when
    // due and not after one long leap.
    void pass_seconds(int seconds)
    {
        for (; seconds > 0; --seconds) {
            clock->advance(Seconds(1));
            clock->await_sleepers(1);
        }
    }

    FakeSystem system;
    FakeShell shell;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::vector<std::string> tried;
    std::set<std::string> running = {"edge", "opera"};
    Core core{shell, system.platform(), clock, "1", system.folders->data()};
};

}

TEST_F(ShareWatcherTest, BrowsersGetTheirSettingBackOnceTheyAreClosed)
{
    EXPECT_THAT(std::exchange(tried, {}), ElementsAre("edge", "opera")) << "as soon as Pexlo starts";
    core.share->watcher.share_began();
    clock->await_sleepers(1);
    // Three times the usual 20 seconds, in which a share must hold off each try.
    pass_seconds(60);
    EXPECT_THAT(tried, IsEmpty()) << "not while their windows may be shared";
    running = {"opera"};
    core.share->watcher.share_ended();
    clock->await_sleepers(1);
    EXPECT_THAT(std::exchange(tried, {}), ElementsAre("edge", "opera"));

    // The last try left only "opera" in the list. The next is due 20 seconds after it, so 19 bring
    // nothing and one more does.
    running.clear();
    pass_seconds(19);
    EXPECT_THAT(tried, IsEmpty());
    pass_seconds(1);
    EXPECT_THAT(tried, ElementsAre("opera"));
    EXPECT_THAT(load_browser_accel(core), IsEmpty());
    // With an empty list there is nothing left to try, however much time passes.
    pass_seconds(60);
    EXPECT_THAT(tried, ElementsAre("opera"));
}

TEST_F(ShareWatcherTest, ClosingTheMainWindowRestoresBrowsersThoughNothingWasShared)
{
    // Forgets the tries of the first pass in the fixture, where both browsers were still running.
    tried.clear();
    shell.on_window_event = [this](WindowEvent& event) { core.windows->handle(event); };
    shell.open({.label = "main"}).value()->destroy();
    clock->await_sleepers(1);
    EXPECT_THAT(tried, ElementsAre("edge", "opera"));
}

}
