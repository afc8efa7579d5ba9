/*
 * Runs the browser change, the putting back and the `share_browser` command against a fake
 * platform and a clock that moves only by hand. The code under test blocks in clock waits, so it
 * runs on a second thread. The test thread waits until that one sleeps, changes the fake processes
 * or windows, and then moves the time on. This order decides what the next look at the processes
 * finds. The last test takes a real Chromium instead, to see that it accepts the changed file.
 */
#include "share/browser_acceleration.h"

#include <cstdlib>
#include <future>

#include <gmock/gmock.h>

#include "core/commands.h"
#include "platform/fake/fake_platform.h"
#include "platform/fake/fake_screens.h"
#include "share/share.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

class BrowserAccelerationTest : public testing::Test {
protected:
    BrowserAccelerationTest()
    {
        auto system = pc.platform();
        // The first path does not exist, so the search has to go on to the second.
        system.browsers = {{"edge", "Edge", "msedge", {pc.folders->root / "missing", settings}}};
        system.screens = screens;
        core = std::make_unique<Core>(shell, system, clock, "1", pc.folders->data());
    }

    // The browser runs, with a window.
    void start_browser()
    {
        // Only 7 has a window and only 8 has a path: the program to start again must be found by
        // going past 7. Process 9 is no browser and must never be asked to end.
        pc.processes->running = {{"msedge", 7}, {"msedge", 8}, {"other", 9}};
        pc.processes->paths = {{8, "Z:\\opt\\edge\\msedge"}};
        pc.desktop->with_window = {7};
    }
    std::future<Result<std::optional<BrowserMarker>>> turn_off()
    {
        // On a thread of its own, as it blocks until the test moves the clock. A future from
        // `std::async` also waits in its destructor, so a test must let the call finish.
        return std::async(std::launch::async,
                          [this] { return turn_off_acceleration(*core, *find_browser(*core, "edge")); });
    }
    void pass(Milliseconds time)
    {
        // Time that moves before the other thread sleeps would not count towards its wait.
        clock->await_sleepers(1);
        clock->advance(time);
    }

    FakeSystem pc;
    FakeShell shell;
    // Made from `pc`, so it must stay declared after it.
    Path settings = pc.folders->root / "Local State";
    std::shared_ptr<FakeScreens> screens = std::make_shared<FakeScreens>();
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::unique_ptr<Core> core;
};

TEST_F(BrowserAccelerationTest, TheBrowserIsClosedChangedAndOpenedAgain)
{
    // The number is 2^53 + 1, which a double cannot hold: it shows that values the change does not
    // concern keep their exact digits.
    ASSERT_TRUE(replace_file(settings, R"({"b": 9007199254740993, "a": "é"})"));
    start_browser();
    auto marker = turn_off();
    // The request to close comes before the first wait, so from here on the list can be read.
    clock->await_sleepers(1);
    EXPECT_THAT(pc.processes->asked_to_end, testing::ElementsAre(7)) << "it keeps windows only as a whole";
    pc.processes->running.clear();
    // After one pause of 400 ms the empty process list is noticed; the 900 ms are for the
    // browser's last writing.
    pass(Milliseconds(400));
    pass(Milliseconds(900));
    ASSERT_EQ(to_json(marker.get().value()),
              to_json(std::optional(BrowserMarker{"edge", settings.string(), true})));
    EXPECT_EQ(read_file(settings),
              R"({"a":"é","b":9007199254740993,"hardware_acceleration_mode":{"enabled":false},)"
              R"("was":{"restarted":true}})");
    EXPECT_THAT(pc.processes->started, testing::ElementsAre("Z:\\opt\\edge\\msedge --restore-last-session"));

    // Needs no step of the clock, because it returns before it looks at the processes.
    EXPECT_EQ(turn_off().get().value(), std::nullopt) << "off already: the browser is left alone";
    start_browser();
    EXPECT_FALSE(restore_if_closed(*core, {"edge", settings.string(), true})) << "it runs";
    pc.processes->running.clear();
    EXPECT_TRUE(restore_if_closed(*core, {"edge", settings.string(), true}));
    EXPECT_THAT(read_file(settings), testing::Optional(testing::HasSubstr(R"("enabled":true)")));
    // The file was written twice since, but the copy still holds the text from before the first
    // change.
    EXPECT_EQ(read_file(settings.string() + ".pexlo-before"), R"({"b": 9007199254740993, "a": "é"})");
}

TEST_F(BrowserAccelerationTest, ABrowserThatAsksSomethingIsLeftOpenAndUnchanged)
{
    ASSERT_TRUE(replace_file(settings, "{}"));
    start_browser();
    auto marker = turn_off();
    // Step n is seen as n seconds passed, and the limit is more than 25, so it takes the 26th step
    // to give up.
    for (int passed = 0; passed <= 25; ++passed)
        pass(Seconds(1));
    EXPECT_EQ(marker.get().error().message(),
              "Edge did not close. Close it yourself (it may be asking something) and try again.");
    EXPECT_EQ(read_file(settings), "{}");
    // Process 8 is not asked, since a window of 7 is still open. The list is emptied for the
    // second half.
    EXPECT_THAT(std::exchange(pc.processes->asked_to_end, {}), testing::ElementsAre(7));
    EXPECT_THAT(pc.processes->ended, testing::IsEmpty());

    // Without a window nobody can answer: such processes are asked to end, and then ended.
    pc.desktop->with_window.clear();
    marker = turn_off();
    // Nothing has a window, so the first request goes out at 4 seconds, the first step above 3. At
    // the fifth step only one second has passed since.
    for (int passed = 0; passed <= 4; ++passed)
        pass(Seconds(1));
    clock->await_sleepers(1);
    EXPECT_THAT(pc.processes->asked_to_end, testing::ElementsAre(7, 8));
    EXPECT_THAT(pc.processes->ended, testing::IsEmpty());
    // Now 15 seconds have passed, 11 since the request and so more than 10: both are ended. The
    // next step finds none running, and the last one covers the wait for the settings.
    pass(Seconds(10));
    pass(Seconds(1));
    pass(Milliseconds(900));
    EXPECT_TRUE(marker.get());
    EXPECT_THAT(pc.processes->ended, testing::ElementsAre(7, 8));
}

TEST_F(BrowserAccelerationTest, SettingsThatAreNotUnderstoodStayAsTheyAre)
{
    // No settings file has been written yet.
    EXPECT_EQ(turn_off().get().error().message(),
              "Pexlo could not find Edge's settings. Open Edge once and try again.");
    start_browser();
    // Not an object, not complete JSON, and twice a setting that is not an object itself.
    for (std::string text :
         {"[]", "{", R"({"hardware_acceleration_mode": 1})", R"({"hardware_acceleration_mode": []})"}) {
        ASSERT_TRUE(replace_file(settings, text));
        EXPECT_EQ(turn_off().get().error().message(),
                  "The browser's settings file is not in a form Pexlo knows.");
        EXPECT_EQ(read_file(settings), text);
    }
    // The settings are read before anything is asked to close; the browser has a window here, so a
    // request would show up.
    EXPECT_THAT(pc.processes->asked_to_end, testing::IsEmpty()) << "nobody's browser closes for nothing";
}

TEST_F(BrowserAccelerationTest, OfTheWindowsThatComeBackOnlyTheChosenOneIsShared)
{
    core->windows = std::make_shared<Windows>(*core);
    core->store = Store::open(pc.folders->data() / "pexlo.db").value();
    make_share(*core);
    Commands commands;
    add_share_commands(commands);
    auto window = shell.open({.label = "call-kora"}).value();
    // Ids count from the place in the list, so "w:1" is the second window. The lock is held until
    // the list is full, so no look finds half of it.
    auto show = [&](const std::vector<std::string>& titles) {
        start_browser();
        auto state = screens->state.lock();
        state->windows.clear();
        for (const auto& title : titles)
            state->windows.push_back({state->windows.size(), title, 7, {0, 0, {64, 48}}});
    };
    using Titles = std::vector<std::string>;
    constexpr auto none = R"("said:The window of Edge did not come back. Choose it again.")";
    // Digits are left out of the comparison, so "(3) Chat" matches "(4) Chat". "Chat" and "Chat
    // (2)" become the same name, so one "Chat" that comes back could be either, and none is
    // shared.
    struct Case {
        Titles before, after;
        std::string shared; // of the first one before
    } cases[] = {
        {{"(3) Chat", "My bank"},
         {"My bank", "(4) Chat"},
         R"({"id":"w:1","title":"(4) Chat","restarted":true})"},
        {{"Chat", "My bank"}, {"Chat"}, R"({"id":"w:0","title":"Chat","restarted":true})"},
        {{"Private"}, {"My bank"}, none},
        {{"Chat", "My bank"}, {"My bank", "Kora writes"}, none},
        {{"Chat", "My bank"}, {"My bank"}, none},
        {{"Chat", "Chat (2)"}, {"Kora writes", "Chat"}, none},
        // For a whole screen, which has no title, all of them are awaited.
        {{"", "My bank"}, {"My bank", ""}, R"({"id":"w:1","title":"","restarted":true})"},
    };
    for (const auto& [before, after, shared] : cases) {
        SCOPED_TRACE(testing::PrintToString(after));
        // Without this the setting would be off from the case before, the browser would not
        // restart, and its first window would be taken.
        ASSERT_TRUE(replace_file(settings, "{}"));
        show(before);
        ParsedJson arguments = {{"browser", "edge"}, {"title", before[0]}};
        auto answer = std::async(std::launch::async, [&] {
            return commands.find("share_browser")->run({"share_browser", *core, window, arguments});
        });
        clock->await_sleepers(1);
        pc.processes->running.clear();
        pass(Milliseconds(400));
        clock->await_sleepers(1);
        // Set while the browser's last wait still runs, so the first look finds one window. In no
        // case is that enough for an answer.
        show({after[0]}); // they come one by one
        pass(Milliseconds(900));
        clock->await_sleepers(1);
        show(after);
        // How many looks it takes differs: with fewer windows than before, even a certain match is
        // accepted only at the fifth look that finds any.
        while (answer.wait_for(Milliseconds(1)) != std::future_status::ready)
            clock->advance(Milliseconds(1200));
        auto given = answer.get();
        EXPECT_EQ(given ? *given : given.error(), shared);
    }
}

// The real browser takes its settings file back after the change.
TEST_F(BrowserAccelerationTest, ChromiumStillStarts)
{
    TemporaryFolder profile;
    // The status is that of `grep`, so 0 means that the page was really drawn up.
    auto start = "chromium --headless --no-sandbox --user-data-dir=" + profile.path().string() +
                 " --dump-dom 'data:text/html,<p>here' 2>/dev/null | grep -q here";
    // The first start creates the settings file.
    ASSERT_EQ(std::system(start.c_str()), 0);
    auto state = profile / "Local State";
    auto before = read_json(read_file(state).value());
    // The fake system runs no browser, so this writes at once; `false` as the old value switches
    // the setting off.
    ASSERT_TRUE(restore_if_closed(*core, {"edge", state.string(), false}));

    ASSERT_EQ(std::system(start.c_str()), 0);
    auto after = read_json(read_file(state).value());
    // Had the browser thrown the file away and begun a new one, the setting would be gone.
    EXPECT_EQ(after["hardware_acceleration_mode"]["enabled"], false);
    EXPECT_EQ(after["os_crypt"], before["os_crypt"]);
}

}
