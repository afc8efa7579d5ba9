/*
 * Drives a real Share, set up by make_share(), against a fake platform, a fake shell and a clock
 * moved by hand. The tests start shares for one of two call windows, let the capture thread look
 * by advancing the clock, and read what arrived in the fake channels or which windows were told of
 * an end. Capture threads run for real, so the tests wait for a state before they check it. The
 * first test needs none of this and only checks the arithmetic of sizes.
 */
#include "share/share.h"

#include <gmock/gmock.h>

#include "base/no_further_threads.h"
#include "core/app_state.h"
#include "platform/fake/fake_platform.h"
#include "platform/fake/fake_screens.h"
#include "platform/fake/fake_sound.h"
#include "shell/fake/fake_shell.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

// Takes the four bytes in the machine's own order; there must be that many from `offset` on.
std::uint32_t number_at(std::string_view bytes, std::size_t offset)
{
    std::uint32_t number;
    bytes.copy(reinterpret_cast<char*>(&number), 4, offset);
    return number;
}

// One window of process 7 on the desk, and two calls.
class ShareTest : public testing::Test {
protected:
    ShareTest()
    {
        core.app = std::make_shared<AppState>();
        core.windows = std::make_shared<Windows>(core);
        // Carries window events to the listener of make_share(); without it a destroyed window
        // would not end its share.
        shell.on_window_event = [this](WindowEvent& event) { core.windows->handle(event); };
        make_share(core);
        // The sides are odd on purpose: 65 by 49 is shared as 64 by 48.
        screens->state.lock()->windows = {{5, "Drumlin", 7, {0, 0, {65, 49}}}};
        pc.processes->running = {{"pexlo", 1}, {"drumlin", 7}, {"terminal", 8}};
        // Process 8, the terminal, started process 1, which is Pexlo here.
        pc.processes->parents = {{1, 8}};
        kora->set_listening("share:ended", true);
        sam->set_listening("share:ended", true);
    }

    // Each call makes a new picture channel, so `frames` belongs to the latest start. The share is
    // raw, and without `sound` it is silent.
    Result<ShareStarted> start(const WindowPtr& window, std::uint64_t call,
                               std::shared_ptr<Channel> sound = nullptr)
    {
        frames = std::make_shared<FakeChannel>();
        return core.share->start(window, call, {"w:5", {720, 30}, frames, sound, true});
    }
    // Lets the capture take one more look.
    void beat(Milliseconds time = Milliseconds(34))
    {
        // The capture must be asleep before the time moves, or it would miss the step. The second
        // wait makes sure that its look is over on return.
        clock->await_sleepers(1);
        clock->advance(time);
        clock->await_sleepers(1);
    }
    // Has no time limit: a condition that is never met hangs the test.
    template <class Question>
    static void await(Question question)
    {
        while (!question())
            std::this_thread::yield();
    }
    // Counts captures that are open now, so 0 means that the threads of ended shares have let go
    // of theirs.
    void await_captures(int count)
    {
        await([&] { return screens->state.lock()->captures == count; });
    }
    std::vector<std::string> told_of_the_end()
    {
        std::vector<std::string> windows;
        for (const auto& event : shell.take_events())
            if (event.name == "share:ended")
                windows.push_back(event.window);
        return windows;
    }
    Platform platform() const
    {
        auto platform = pc.platform();
        platform.screens = screens;
        platform.sound = sound;
        return platform;
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<FakeScreens> screens = std::make_shared<FakeScreens>();
    std::shared_ptr<FakeSound> sound = std::make_shared<FakeSound>();
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    // Members are initialised in the order of declaration. platform() reads `pc`, `screens` and
    // `sound`, so these must stand above `core`, and so must `shell` and `clock`.
    Core core{shell, platform(), clock, "1", pc.folders->data()};
    WindowPtr kora = shell.open({.label = "call-kora"}).value(),
              sam = shell.open({.label = "call-sam"}).value();
    std::shared_ptr<FakeChannel> frames;
};

TEST(SharedSize, KeepsTheShapeWithEvenSidesAndNeverGrows)
{
    // The fourth case is limited by its height: 1080 * 1080 / 1920 = 607.5, taken down to the even
    // 606; an unknown quality still gets a limit. In the last one a side of 1 becomes 2, the
    // smallest even side.
    const std::tuple<PixelSize, const char*, PixelSize> cases[] = {
        {{3840, 2160}, "fhd60", {1920, 1080}},
        {{3440, 1440}, "hd30", {1720, 720}},
        {{641, 481}, "qhd30", {640, 480}},
        {{1080, 1920}, "what", {606, 1080}},
        {{1, 1}, "hd60", {2, 2}},
    };
    for (auto [source, quality, size] : cases)
        EXPECT_EQ(shared_size(source, options_of_quality(quality)), size) << quality;
}

TEST_F(ShareTest, WhatCanBeSharedIsListedWithItsPicturesAlsoWithoutFurtherThreads)
{
    NoFurtherThreads shortage;
    auto sources = collect_share_sources(core);
    // An empty list would let the loop below pass without a check.
    ASSERT_FALSE(sources.empty());
    for (const auto& source : sources)
        EXPECT_TRUE(source.thumb) << source.id;
}

TEST_F(ShareTest, OnlyTheNewestPictureWaitsForASlowPageAndItsSlotGoesWithTheShare)
{
    ASSERT_TRUE(start(kora, 1));
    // The greys have four different values in a row, 0, 10, 20 and 255; the second 20 changes
    // nothing and must not count as a picture.
    for (std::uint8_t grey : {0, 10, 20, 20, 255}) {
        clock->await_sleepers(1);
        screens->state.lock()->grey = grey;
        beat();
    }
    // The description has not been taken yet, so each picture replaced the one that waited before
    // it.
    ASSERT_THAT(frames->messages.copy(), ElementsAre(StartsWith("{")));
    // The first take brings out the waiting picture. The other two would bring out a second one if
    // more than the newest had been kept.
    for (int i = 0; i < 3; ++i)
        frames->page_took_one();
    auto messages = frames->messages.copy();
    ASSERT_THAT(messages, ElementsAre(StartsWith("{"), StartsWith("PSF1")));
    EXPECT_EQ(number_at(messages[1], 8), 4u); // none of what had not changed

    auto address = read_json(messages[0])["address"].get<std::string>();
    auto path = address.substr(address.find("/share")) + std::to_string(number_at(messages[1], 4));
    auto slot = core.share->read_slot(path).value();
    EXPECT_THAT((std::array{number_at(slot, 0), number_at(slot, 8), number_at(slot, 12)}),
                ElementsAre(4, 64, 48));
    // Behind 64 bytes of header lie 64 * 48 = 3072 bytes of brightness and 64 * 24 = 1536 of
    // colour. Grey 255 becomes 0xeb, 235, which is white in limited range, and 0x80 is no colour.
    // So the slot holds the last picture.
    EXPECT_EQ(slot.substr(64), std::string(64 * 48, '\xeb') + std::string(64 * 24, '\x80'));
    EXPECT_FALSE(core.share->read_slot("/share/guessed/0"));
    core.share->stop("call-kora", 2);
    EXPECT_FALSE(core.share->read_slot(path));
}

TEST_F(ShareTest, AShareOfAnotherWindowEndsTheFirstAndTellsIt)
{
    // A minimized window keeps its page active only while it is at work, which makes the share's
    // mark visible below.
    kora->minimize();
    ASSERT_TRUE(start(kora, 1));
    ASSERT_TRUE(start(kora, 2));
    EXPECT_THAT(told_of_the_end(), IsEmpty());
    EXPECT_TRUE(shell.window("call-kora")->page_active);

    ASSERT_TRUE(start(sam, 3));
    EXPECT_THAT(told_of_the_end(), ElementsAre("call-kora"));
    EXPECT_FALSE(shell.window("call-kora")->page_active);
    // Kora's share is gone already, so this must leave Sam's alone; the last line would fail
    // otherwise.
    core.share->stop("call-kora", 4);
    core.share->wish("call-sam", {.follow = true});
    // Names no `follow`, so the wish before it has to survive.
    core.share->wish("call-sam", {.kbps = 900});
    await_captures(1);
    beat();
    EXPECT_TRUE(screens->state.lock()->following);
}

TEST_F(ShareTest, AStartThatWasOvertakenCapturesNothing)
{
    core.share->stop("call-kora", 2);
    EXPECT_EQ(start(kora, 1).error().text(), "said:Sharing was stopped.");
    sam->destroy();
    // This start passes the claim, since no stop with a higher number came. It is turned down
    // later, when its window is no longer found in the shell.
    EXPECT_EQ(start(sam, 3).error().text(), "said:Sharing was stopped.");
    await_captures(0);
}

TEST_F(ShareTest, ItEndsWithItsWindowItsPageAndItsSource)
{
    ASSERT_TRUE(start(sam, 1));
    sam->destroy();
    await_captures(0);

    const std::function<void()> endings[] = {[&] { frames->close(); },
                                             [&] { screens->state.lock()->windows = {}; }};
    for (const auto& ending : endings) {
        // The number 2 is used twice: a start is refused only when its number is lower, not when
        // it is equal.
        ASSERT_TRUE(start(kora, 2));
        ending();
        // Each question moves the clock on by a second, because the capture thread notices a
        // closed channel or a lost window only at its next look or report.
        await([&] { return clock->advance(Seconds(1)), screens->state.lock()->captures == 0; });
    }
    // Only the lost source counts as Unasked. Sam's window was destroyed and the closed channel
    // was the page's own doing, so neither brings an event.
    EXPECT_THAT(told_of_the_end(), ElementsAre("call-kora"));
    EXPECT_EQ(start(kora, 3).error().text(), "said:That window is gone. Choose another one.");
}

TEST_F(ShareTest, AWindowBringsItsOwnSoundUnlessTheCallIsInIt)
{
    auto pieces = std::make_shared<FakeChannel>();
    ASSERT_TRUE(start(kora, 1, pieces).value().sound);
    // The entry "only 7" exists because the share opened the sound of process 7 alone; at() would
    // throw otherwise.
    sound->captures.lock()->at("only 7") = "abcd";
    await([&] { return !pieces->messages.copy().empty(); });
    EXPECT_THAT(pieces->messages.copy(), ElementsAre(R"("YWJjZA==")"));

    // First Pexlo itself, then the terminal that started it. The share still starts, only without
    // sound.
    for (ProcessId holds_the_call : {1, 8}) {
        screens->state.lock()->windows[0].process = holds_the_call;
        EXPECT_FALSE(start(kora, 2, pieces).value().sound);
    }
}

}

// Process 9 is a program for talking and process 7 is not, so only 9 comes and goes with the wish.
// The clock moves on with each question, as the capture takes up the change in the course of time.
TEST_F(ShareTest, VoicesLeaveAndJoinAScreensSoundWhileItIsShared)
{
    pc.processes->running.push_back({"discord", 9});
    sound->processes.set({7, 9});
    auto heard = [this] {
        std::vector<std::string> programs;
        for (const auto& [program, frames] : sound->captures.copy())
            if (program != "output")
                programs.push_back(program);
        return programs;
    };
    frames = std::make_shared<FakeChannel>();
    ASSERT_TRUE(
        core.share->start(kora, 1, {"m:1", {720, 30}, frames, std::make_shared<FakeChannel>(), true}));
    for (bool left_out : {false, true, false}) {
        core.share->wish("call-kora", {.leave_voices_out = left_out});
        auto expected =
            left_out ? std::vector<std::string>{"only 7"} : std::vector<std::string>{"only 7", "only 9"};
        await([&] { return clock->advance(Seconds(1)), heard() == expected; });
    }
}

}
