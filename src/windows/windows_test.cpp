/*
 * The window tests act on `core.windows` and read the outcome from a fake shell: which windows
 * exist, their page addresses, their places and the events sent to their pages. The fixture hands
 * the shell's window events back to `handle`, so closing or minimizing a fake window sets off the
 * program's own reaction. Events pile up until `take_events`, which is why a test empties them
 * just before the step it checks. The picker's place is tested without a program, by calling
 * `beside` with a fake shell.
 */
#include "windows/places.h"
#include "windows/windows_fixture.h"

namespace pexlo {

using testing::ElementsAre;

TEST_F(WindowsTest, ClosingTheMainWindowHidesItEndsTheProgramOrLeavesItInTheTray)
{
    core.windows->show_main();
    EXPECT_EQ(shell.window("main")->options.page, "index.html");

    core.windows->keep_main_alive(true);
    shell.take_events();
    shell.window("main")->close();
    ASSERT_TRUE(shell.window("main"));
    EXPECT_FALSE(shell.window("main")->is_visible);
    EXPECT_FALSE(shell.window("main")->page_active) << "the voice in it needs no pictures";
    EXPECT_THAT(shell.take_events(), ElementsAre(SentEvent{"module:seen", "false", "main"}));

    // Letting go of the page does not bring the hidden window back; `show_main` must do that and
    // wake the page too.
    core.windows->keep_main_alive(false);
    core.windows->show_main();
    EXPECT_TRUE(shell.window("main")->is_visible && shell.window("main")->page_active);

    // With nothing to keep alive and the tray setting untouched, the window is really gone, yet no
    // exit code is set: the program stays in the tray.
    shell.window("main")->close();
    EXPECT_FALSE(shell.window("main"));
    EXPECT_FALSE(shell.exit_code);

    // A second opening in the same run asks for the page with `quick=1`, unlike the first.
    core.windows->show_main();
    EXPECT_EQ(shell.window("main")->options.page, "index.html?quick=1");
    core.app->change_settings([](Settings& settings) { settings.closeToTray = false; });
    shell.window("main")->close();
    EXPECT_EQ(shell.exit_code, 0);
}

TEST_F(WindowsTest, AHiddenPageRestsUnlessAFeatureWorksInIt)
{
    ASSERT_TRUE(core.windows->open_call("sam", "Sam", "voice"));
    auto window = shell.window("call-sam");
    window->minimize();
    shell.take_events();

    // The page already rests here, so the work has to wake it while its window stays minimized.
    core.windows->set_at_work("call-sam", "call", true);
    core.windows->refresh_seen("call-sam");
    EXPECT_THAT(shell.take_events(), ElementsAre(SentEvent{"module:seen", "false", "call-sam"}))
        << "told once";
    EXPECT_TRUE(window->page_active);

    core.windows->set_at_work("call-sam", "call", false);
    EXPECT_FALSE(window->page_active);
}

TEST_F(WindowsTest, ChatsAndCallsOpenOnceForEachPerson)
{
    for (std::string name : {"ann", "bob_2", "c11", "dan", "eve", "fay", "gil"})
        ASSERT_TRUE(core.windows->open_chat(name, "Name of " + name));
    EXPECT_EQ(shell.window("chat-ann")->options.title, "Name of ann - Pexlo");
    EXPECT_EQ(shell.window("chat-ann")->options.page, "index.html?window=chat&u=ann");
    // Each a little lower, and the seventh where the first is.
    EXPECT_EQ(shell.window("chat-bob_2")->area.y, shell.window("chat-ann")->area.y + 28);
    EXPECT_EQ(shell.window("chat-gil")->area, shell.window("chat-ann")->area);

    // Opening a chat that exists restores its window, so the count stays at seven.
    shell.window("chat-ann")->minimize();
    ASSERT_TRUE(core.windows->open_chat("ann", "Ann"));
    EXPECT_EQ(shell.windows().size(), 7U);
    EXPECT_FALSE(shell.window("chat-ann")->is_minimized);

    // A capital letter, too few letters, a path, and a name that would add its own `start` to the
    // page's address, where the username stands after `u=`.
    for (auto name : {"Ann", "ab", "../x", "a&start=share"})
        EXPECT_EQ(core.windows->open_chat(name, "").error().text(), "rejected:400") << name;
    EXPECT_EQ(core.windows->open_call("ann", "Ann", "video").error().text(), "rejected:400");
}

TEST_F(WindowsTest, TheAccountTakesItsChatsAndQuestionsAlong)
{
    core.windows->show_main();
    ASSERT_TRUE(core.windows->open_chat("ann", "Ann"));
    core.windows->ask_for_rating({.key = "STEAM:1"});
    core.toasts->show_message({.username = "ann", .text = "Between us"});
    // The main window, the chat, the question and the note.
    ASSERT_EQ(shell.windows().size(), 4U);
    core.sign_out(SignOut::ByPerson);
    EXPECT_THAT(shell.windows(), testing::ElementsAre(shell.find("main")));
}

TEST_F(WindowsTest, AChatOpensOnTheMonitorWhereThePersonIsForAGameMayFillTheMainOne)
{
    core.windows->show_main();
    // 2200 lies on the second monitor, which begins at 1920. A chat 400 wide is centred there at
    // 1920 + 760 = 2680.
    shell.window("main")->move({2200, 150});
    ASSERT_TRUE(core.windows->open_chat("ann", "Ann"));
    EXPECT_EQ(shell.window("chat-ann")->area.x, 1920 + (1920 - 400) / 2);
}

// The picker is 380 by 264 and keeps 12 from its field: 100 + 300 + 12 = 412 on the right, 1500 -
// 380 - 12 = 1108 on the left, 200 + 40 + 12 = 252 below.
TEST(Places, ThePickerStandsBesideItsFieldAndWhollyOnTheScreen)
{
    FakeShell shell;
    shell.monitor = {{0, 0, 1920, 1080}, {0, 30, 1920, 1010}, 1, true}; // a panel above, a dock below
    struct {
        std::string_view why;
        std::optional<Rect> field;
        Point place;
    } cases[] = {
        {"right of it", Rect{100, 200, 300, 40}, {412, 200}},
        {"left, where the right has no room", Rect{1500, 200, 300, 40}, {1108, 200}},
        {"below, where neither side has", Rect{10, 200, 1900, 40}, {10, 252}},
        {"pulled up from below the screen", Rect{100, 1000, 300, 40}, {412, 768}},
        {"never above the panel", Rect{100, 0, 300, 40}, {412, 30}},
        {"on the field's own monitor, half over its edge", Rect{3500, 200, 900, 700}, {3108, 200}},
        {"in the corner without a field", std::nullopt, {1524, 760}},
    };
    // The usable area ends at 30 + 1010 = 1040. A picker pulled up stops 8 above that, at 1040 -
    // 264 - 8 = 768; in the corner it keeps 16 from both edges, which gives 1524 and 760.
    for (const auto& [why, field, place] : cases) {
        auto found = beside(shell, field, {380, 264});
        EXPECT_EQ(found.x, place.x) << why;
        EXPECT_EQ(found.y, place.y) << why;
    }
}

}
