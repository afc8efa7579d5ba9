/*
 * Tests Controls against a fake input, fake gamepads and a clock that moves by hand. In the
 * fixture, pad() sends the state of a whole pad and pass() lets time go by and then tends once.
 * The flags `allowed` and `covered` answer what Controls asks, so a test can change its mind
 * between two records.
 */
#include "link/controls.h"

#include <gmock/gmock.h>

#include "platform/fake/fake_gamepads.h"
#include "platform/fake/fake_input.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ViewerControls : testing::Test {
    // Buttons not listed are up, so pad({1}) after pad({0}) releases one and presses the other.
    void pad(std::initializer_list<std::size_t> pressed, double right = 0)
    {
        GamepadState state{.axes = {right}};
        for (auto button : pressed)
            state.buttons[button] = 1;
        controls->take(write_json({{"type", "pad"}, {"buttons", state.buttons}, {"axes", state.axes}}));
    }
    void pass(int millis)
    {
        clock.advance(Milliseconds(millis));
        controls->tend();
    }

    FakeInput input;
    FakeGamepads gamepads;
    ManualClock clock;
    bool allowed = true;
    bool covered = false;
    // Optional, so that a test can destroy it and look at what remains held. It stands last
    // because it refers to the members above, which must outlive it.
    std::optional<Controls> controls{std::in_place,
                                     input,
                                     gamepads,
                                     clock,
                                     [this] { return allowed; },
                                     [this](Desktop::Aim) { return !covered; }};
};

constexpr auto key_down = R"({"type":"key","code":"KeyA","down":true})";

}

TEST_F(ViewerControls, OnlyRecordsThatReadAreCarriedOut)
{
    // With this area, 0.5 across is 100 + 0.5 * 200 = 200, and 1 down is 50 + 100 = 150. The last
    // three records of the list are the ones that read.
    controls->shown = ScreenArea{100, 50, {201, 101}};
    for (const auto* record :
         {"", "[]", R"({"type":"move","x":1.5,"y":0})", R"({"type":"move","x":"0","y":0})",
          R"({"type":"button","button":3,"down":true})", R"({"type":"key","code":"KeyA","down":1})",
          R"({"type":"wheel","x":0,"y":11})", R"({"type":"pad","buttons":[1],"axes":[0,0,0,0]})",
          R"({"type":"move","x":0.5,"y":1})", R"({"type":"button","button":2,"down":true})",
          R"({"type":"wheel","x":0,"y":-2})"})
        controls->take(record);
    // Valid JSON, but its 540 characters exceed the limit of 512.
    controls->take(key_down + std::string(500, ' '));
    EXPECT_THAT(input.done.copy(), ElementsAre("to 200 150", "button 2 down", "wheel 0 -2"));
}

TEST_F(ViewerControls, WhatTheViewerDoesNotSeeGetsNothingButWhatWasHeldIsLetGo)
{
    controls->take(key_down);
    pad({0});
    covered = true;
    for (const auto* record :
         {R"({"type":"key","code":"KeyA","down":false})", R"({"type":"wheel","x":0,"y":1})",
          R"({"type":"key","code":"KeyB","down":true})", R"({"type":"button","button":2,"down":true})"})
        controls->take(record);
    pad({1});
    EXPECT_THAT(input.held.copy(), IsEmpty());
    // Key down, button down, and the release of both.
    EXPECT_EQ(input.done.copy().size(), 4u);
}

TEST_F(ViewerControls, NothingStaysHeldWhenThePreferenceGoesOffOrTheViewerLeaves)
{
    controls->take(key_down);
    EXPECT_THAT(input.held.copy(), ElementsAre("KeyA"));
    allowed = false;
    // The preference is asked for when a record comes, so this one brings the release but is not
    // carried out itself.
    controls->take(key_down);
    EXPECT_THAT(input.held.copy(), IsEmpty());
    allowed = true;
    controls->take(key_down);
    controls.reset();
    EXPECT_THAT(input.held.copy(), IsEmpty());
    EXPECT_FALSE(gamepads.state);
}

TEST_F(ViewerControls, BackAndStartForASecondSwitchBetweenPointingAndPlaying)
{
    pad({0}, 1);
    pass(10);
    // Full tilt for 10 ms at 1.4 pixels each makes 14.
    EXPECT_THAT(input.done.copy(), ElementsAre("button 0 down", "by 14 0"));
    EXPECT_EQ(gamepads.state, GamepadState{});

    // Button 0 stays down through the switch, which has to release it.
    pad({0, 8, 9});
    pass(999);
    EXPECT_TRUE(controls->pad_points());
    pass(1);
    EXPECT_THAT(input.held.copy(), IsEmpty());
    pad({1, 8, 9}); // holding on does not switch back
    pass(2000);
    EXPECT_FALSE(controls->pad_points());
    EXPECT_TRUE(gamepads.state->pressed(1));

    // With pointing off, Back and Start reach the gamepad like other buttons and start no switch.
    allowed = false;
    pad({});
    pad({8, 9});
    pass(2000);
    EXPECT_FALSE(controls->pad_points());
    EXPECT_TRUE(gamepads.state->pressed(9));
}

}
