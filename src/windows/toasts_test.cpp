/*
 * Checks where notes stand, when they go and when they hold back, by the windows the shell has
 * afterwards. The tests move the clock by hand, and whatever watches a note or waits with a
 * message sleeps on that clock. So a test first awaits as many sleepers as it expects and only
 * then advances the time or looks at the result. The sums rest on a work area of 1920 by 1040,
 * unless a test sets its own.
 */
#include "windows/windows_fixture.h"

namespace pexlo {

class ToastsTest : public WindowsTest {
protected:
    // Seconds until a note goes by itself.
    double stays(std::string_view label)
    {
        auto begun = clock->uptime();
        // One round for each look of Toasts::watch, which sleeps 400 ms in between. The result is
        // a multiple of 0.4 and counts from this call, not from when the note was shown.
        for (;;) {
            clock->await_sleepers(1); // whoever watches it has looked
            if (!shell.window(label))
                return std::chrono::duration<double>(clock->uptime() - begun).count();
            clock->advance(Milliseconds(400));
        }
    }
    // Sets the flag that starts the note's lifetime at the watcher's next look. Without it the
    // watcher waits more than 25 seconds for the page first.
    void page_is_drawn(std::string_view label) { shell.window(label)->options.on_loaded(); }
};

// With the style's 6 seconds the kinds get 6, 6 + 4, max(6, 3) - 1 and 6 + 5. The page counts as
// up at the first look, after 0.4 s, and the end is noticed at a look too: the clip's note lasts
// 0.4 + 5.2 = 5.6 s, hence the second of leeway.
TEST_F(ToastsTest, EachKindStaysItsTime)
{
    struct {
        std::string_view label;
        std::function<void()> show;
        double seconds;
    } cases[] = {
        {"toast", [&] { core.toasts->show_friend_playing({}); }, 6},
        {"message-toast", [&] { core.toasts->show_message({}); }, 10},
        {"clip-toast", [&] { core.toasts->show_clip(); }, 5},
        {"link-toast", [&] { core.toasts->show_link("Kora's phone & TV"); }, 11},
    };
    for (const auto& [label, show, seconds] : cases) {
        show();
        auto note = shell.window(label);
        EXPECT_TRUE(note->options.on_top && !note->options.focusable && note->is_visible) << label;
        page_is_drawn(label);
        auto stayed = stays(label);
        EXPECT_GE(stayed, seconds) << label;
        EXPECT_LT(stayed, seconds + 1) << label;
        // Left asleep, it would pass for the next case's sleeper.
        clock->advance(Milliseconds(400)); // its watcher ends
    }
}

TEST_F(ToastsTest, ASecondMessageRenewsTheNoteInPlaceOfAddingOne)
{
    core.toasts->show_message({.text = "one"});
    page_is_drawn("message-toast");
    auto first = shell.window("message-toast");
    for (int i = 0; i < 20; ++i) { // 8 of its 10 seconds
        clock->await_sleepers(1);
        clock->advance(Milliseconds(400));
    }
    clock->await_sleepers(1);
    shell.take_events();
    core.toasts->show_message({.text = "two"});
    EXPECT_THAT(shell.take_events(),
                testing::ElementsAre(SentEvent{"message-toast:update", "null", "message-toast"}));
    EXPECT_EQ(core.toasts->message.copy()->text, "two");
    EXPECT_EQ(shell.window("message-toast"), first);
    // The first watcher still sleeps beside the new one. On waking it finds a newer generation and
    // leaves, otherwise it would take the note away about two seconds from now.
    clock->await_sleepers(2);
    EXPECT_GE(stays("message-toast"), 10);
}

// Both messages share one window and one flag, which stays false here. The page is given up at the
// first look past 25 s, at 25.2, and the note goes at 35.2.
TEST_F(ToastsTest, ASecondMessageDoesNotStartTheTimeOfANoteThatIsStillLoading)
{
    core.toasts->show_message({.text = "one"});
    core.toasts->show_message({.text = "two"});
    clock->await_sleepers(2);
    EXPECT_GE(stays("message-toast"), 25 + 10); // the longest wait for a page, then its time
}

// A changed corner means a new window instead of an update. The sums are 1920 - 460 - 4 = 1456,
// then the left margin of 4, then 0.5 * (1920 - 460) = 730: a placement outranks the style until
// it is cleared.
TEST_F(ToastsTest, TheNextMessageStandsInTheCornerThatWasChosenMeanwhile)
{
    auto next = [this] {
        core.toasts->show_message({});
        return shell.window("message-toast")->area.x;
    };
    EXPECT_EQ(next(), 1456);
    core.toasts->keep_style({.left = true});
    EXPECT_EQ(next(), 4);
    core.toasts->placement.set(Point{0.5, 0});
    EXPECT_EQ(next(), 730);
    EXPECT_TRUE(shell.window("message-toast")->options.page.ends_with("&side=right"));
    core.toasts->placement.set(std::nullopt);
    EXPECT_EQ(next(), 4);
}

// A note takes up its height less 12, so 76 gives steps of 64: 2, 66, 130. At a height of 110 the
// step is 98 and the others move to 100 and 164. They come back because own_places_ still holds
// where they stood.
TEST_F(ToastsTest, NotesStandBelowEachOther)
{
    core.toasts->show_message({});
    core.toasts->show_friend_playing({});
    core.toasts->show_call();
    EXPECT_EQ(shell.window("message-toast")->area, (Rect{1456, 2, 460, 76}));
    EXPECT_EQ(shell.window("toast")->area.y, 66);
    EXPECT_EQ(shell.window("call-toast")->area.y, 130);

    // Its page measured a longer text; then a shorter one came.
    core.toasts->fit_message(110);
    EXPECT_EQ(shell.window("message-toast")->area, (Rect{1456, 2, 460, 110}));
    EXPECT_EQ(shell.window("toast")->area.y, 100);
    EXPECT_EQ(shell.window("call-toast")->area.y, 164);
    core.toasts->fit_message(76);
    EXPECT_EQ(shell.window("toast")->area.y, 66);

    core.toasts->close_call();
    EXPECT_FALSE(shell.window("call-toast"));
    core.toasts->placement.set(Point{1, 0.5});
    // Half of 1040 - 140 is 450, and each of the two open notes adds its 64, although they stand
    // elsewhere.
    core.toasts->show_clip();
    EXPECT_EQ(shell.window("clip-toast")->area.x, 1520);
    EXPECT_EQ(shell.window("clip-toast")->area.y, 450 + 64 + 64);
}

TEST_F(ToastsTest, NotesThatWereDraggedToTheLowerEdgeStayOnTheScreen)
{
    core.toasts->placement.set(Point{1, 1});
    core.toasts->show_message({});
    EXPECT_EQ(shell.window("message-toast")->area.y, 900);
    // Below the message it would start at 964 and run off the screen, so it goes above, by its own
    // room of 192 - 12.
    core.toasts->show_call();
    EXPECT_EQ(shell.window("call-toast")->area.y, 900 - 180);
    core.toasts->fit_message(200);
    EXPECT_EQ(shell.window("message-toast")->area.y, 1040 - 200);
    EXPECT_EQ(shell.window("call-toast")->area.y, 840 - 180);

    core.toasts->close_call();
    shell.find("message-toast")->destroy();
    // Now the call is there first, at 848, and the message goes above it at 784. Growing to 200,
    // the message rises to 660 and the call keeps its place.
    core.toasts->show_call();
    core.toasts->show_message({});
    core.toasts->fit_message(200); // above the call, which somebody wants to answer
    EXPECT_EQ(shell.window("call-toast")->area.y, 1040 - 192);
}

// Somebody is about to press its buttons.
TEST_F(ToastsTest, ACallStaysWhereItRingsWhileLongAndShortMessagesComeAndGo)
{
    shell.monitor.work_area = {0, 0, 800, 600};
    core.toasts->placement.set(Point{1, 1});
    core.toasts->show_message({});
    core.toasts->fit_message(242);
    // The message stands at 600 - 242 = 358, so the call goes to 358 - 180 = 178. Below it there
    // is just room for a height of 242, the largest in the loop.
    core.toasts->show_call();
    auto call = shell.window("call-toast")->area;
    for (double height : {100, 242, 100, 242}) {
        core.toasts->fit_message(height);
        EXPECT_EQ(shell.window("call-toast")->area, call);
        shell.find("message-toast")->destroy();
        core.toasts->show_message({});
        core.toasts->fit_message(242);
        EXPECT_EQ(shell.window("call-toast")->area, call);
        EXPECT_EQ(shell.window("message-toast")->area.y, 600 - 242);
    }
}

TEST_F(ToastsTest, ANoteDoesNotCoverOneThatStayedBelow)
{
    core.toasts->show_call();
    core.toasts->show_message({});
    EXPECT_EQ(shell.window("message-toast")->area.y, 2 + 180);
    core.toasts->show_friend_playing({});
    core.toasts->close_call();
    auto covered = shell.window("toast")->area;
    // It would start at 130 and cover the message at 182. Moved to that one's end at 246 it would
    // cover the friend's note, so it ends up at 310.
    core.toasts->show_call();
    EXPECT_EQ(shell.window("call-toast")->area.y, covered.y + 64);
}

// The friend's and the clip's notes are dropped, while a message waits. Both messages share one
// waiter, which looks every 3 seconds and shows the content that was stored last.
TEST_F(ToastsTest, AGameThatFillsTheScreenIsNotDisturbedAgainstThePersonsWish)
{
    core.toasts->style.set({.over_games = false});
    pc.desktop->in_full_screen = true;
    core.toasts->show_friend_playing({});
    core.toasts->show_clip();
    core.toasts->show_message({.text = "one"});
    core.toasts->show_message({.text = "two"});
    EXPECT_TRUE(shell.windows().empty());
    core.toasts->show_call();
    EXPECT_TRUE(shell.window("call-toast")) << "a call cannot wait";

    clock->await_sleepers(2); // the call's note is watched
    pc.desktop->in_full_screen = false;
    clock->advance(Seconds(3));
    clock->await_sleepers(2); // the message's too
    EXPECT_TRUE(shell.window("message-toast"));
    EXPECT_FALSE(shell.window("toast"));
    EXPECT_EQ(core.toasts->message.copy()->text, "two");
}

// Which shows the chats itself, but no servers, and nothing that Pexlo says.
TEST_F(ToastsTest, AFriendsMessageAloneDoesNotComeOverThePanel)
{
    // The panel counts as in front when the window of this label is visible and focused.
    shell.open({.label = "overlay"}).value()->focus();
    MessageToast message{.username = "kora", .text = "hi"}, of_server = message, of_pexlo{.text = "hi"};
    of_server.community = CommunityPlace{};
    for (const auto& other : {of_server, of_pexlo})
        for (bool over_games : {false, true}) {
            core.toasts->style.set({.over_games = over_games});
            core.toasts->show_message(message);
            EXPECT_FALSE(shell.window("message-toast"));
            core.toasts->show_message(other);
            EXPECT_EQ(shell.window("message-toast") != nullptr, over_games);
            // The next round expects no window after the friend's message, so this one must not
            // remain.
            if (auto note = shell.find("message-toast"))
                note->destroy();
        }
}

// Whoever passes by would read it.
TEST_F(ToastsTest, NoNoteComesOrRisesAboveALockedScreen)
{
    core.toasts->show_clip();
    auto note = shell.window("clip-toast");
    // Tells whether one look of the watcher raised the note. Setting the count back to 0 keeps an
    // earlier look out of the next answer.
    auto rises = [&] {
        clock->await_sleepers(1);
        clock->advance(Milliseconds(400));
        clock->await_sleepers(1);
        return std::exchange(note->raised, 0) > 0;
    };
    EXPECT_TRUE(rises());
    pc.desktop->is_locked = true;
    EXPECT_FALSE(rises());
    core.toasts->show_friend_playing({});
    core.toasts->show_message({});
    EXPECT_FALSE(shell.window("toast") || shell.window("message-toast"));

    // One is the clip's watcher, the other waits with the message. The friend's note was dropped
    // and has none.
    clock->await_sleepers(2);
    pc.desktop->is_locked = false;
    clock->advance(Seconds(3));
    clock->await_sleepers(2);
    EXPECT_TRUE(shell.window("message-toast"));
}

TEST_F(ToastsTest, AWaitingMessageGoesWithItsAccount)
{
    core.toasts->style.set({.over_games = false});
    pc.desktop->in_full_screen = true;
    core.toasts->show_message({.text = "for Kora only"});
    clock->await_sleepers(1);
    // This empties the stored message but does not stop its waiter, which finds nothing to show at
    // its next look.
    core.sign_out(SignOut::ByPerson);
    pc.desktop->in_full_screen = false;
    clock->advance(Seconds(3));
    core.toasts->show_friend_playing({});
    clock->await_sleepers(1); // the friend's note is watched
    EXPECT_FALSE(shell.window("message-toast") || core.toasts->message.copy());
}

}
