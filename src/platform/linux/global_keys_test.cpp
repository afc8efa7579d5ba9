#include "platform/global_keys.h"

#include <semaphore>

#include <xcb/xtest.h>

#include "base/guarded.h"
#include "platform/linux/keymap.h"
#include "platform/linux/services.h"
#include "platform/linux/x_server_fixture.h"

namespace pexlo {

namespace {

class GlobalKeysTest : public XServerTest {
protected:
    static KeyCombo combo(std::string_view text)
    {
        return parse_key_combo(text, Modifiers::Optional).value();
    }
    Hold take(const std::string& text)
    {
        return keys->take(combo(text), [this, text] { *told_.lock() += text + " "; }).value();
    }
    Hold watch(const std::string& text)
    {
        return keys->watch(combo(text), [this](bool held) { *told_.lock() += held ? "down " : "up "; });
    }

    // What was told since the last time.
    std::string after(const std::string& commands)
    {
        EXPECT_EQ(std::system(("xdotool " + commands).c_str()), 0);
        return after_press_of({});
    }
    // By their places, and all at once. A last key shows that all before it have come through.
    std::string after_press_of(std::initializer_list<xcb_keycode_t> places)
    {
        auto last = keys->watch(combo("F12"), [this](bool held) { held ? void() : ended_.release(); });
        press(places);
        press({96});
        ended_.acquire();
        return told_.exchange("");
    }
    void press(std::initializer_list<xcb_keycode_t> places)
    {
        for (auto type : {XCB_KEY_PRESS, XCB_KEY_RELEASE})
            for (auto place : places)
                xcb_test_fake_input(x, type, place, XCB_CURRENT_TIME, root, 0, 0, 0);
        finish();
    }

    std::shared_ptr<GlobalKeys> keys = linux_global_keys();

private:
    Guarded<std::string> told_;
    std::binary_semaphore ended_{0};
};

}

TEST_F(GlobalKeysTest, APressIsToldOnceWhateverIsLockedOrHoldsTheKeyboard)
{
    auto mute = take("Ctrl+Shift+M");
    EXPECT_EQ(after("key ctrl+shift+m"), "Ctrl+Shift+M ");
    EXPECT_EQ(after("key ctrl+m ctrl+alt+shift+m m"), "");
    EXPECT_EQ(after("keydown ctrl+shift+m keydown m keydown m keyup ctrl+shift+m"), "Ctrl+Shift+M ");
    EXPECT_EQ(after("key Num_Lock ctrl+shift+m Caps_Lock ctrl+shift+m"), "Ctrl+Shift+M Ctrl+Shift+M ");

    xcb_grab_keyboard(x, false, root, XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
    finish();
    EXPECT_EQ(after("key ctrl+shift+m"), "Ctrl+Shift+M ");
    mute = {};
    EXPECT_EQ(after("key ctrl+shift+m"), "");
}

TEST_F(GlobalKeysTest, AKeyHasOneOwner)
{
    auto other_program = linux_global_keys();
    auto theirs = other_program->take(combo("Alt+F8"), [] {}).value();
    EXPECT_EQ(keys->take(combo("Alt+F8"), [] {}).error().message(), "Another program already uses that key.");
    theirs = {};
    auto ours = take("Alt+F8");
    EXPECT_FALSE(keys->take(combo("Alt+F8"), [] {}));
    EXPECT_FALSE(other_program->take(combo("Alt+F8"), [] {}));
}

TEST_F(GlobalKeysTest, AWatchedKeyIsHeldWithFurtherModifiersAndEndsWithItsWatch)
{
    auto talk = watch("Ctrl+V");
    EXPECT_EQ(after("key v"), "");
    EXPECT_EQ(after("keydown ctrl+shift+v"), "down ");
    talk = {};
    talk = watch("V");
    EXPECT_EQ(after("keyup ctrl+shift+v"), "up down up ");
}

TEST_F(GlobalKeysTest, WhileTheyRestKeysDoNothingAndReachTheProgramInFront)
{
    auto mute = take("Ctrl+M");
    auto talk = watch("V");
    auto is_free = [&] {
        auto other_program = linux_global_keys();
        return other_program->take(combo("Ctrl+M"), [] {}) && other_program->take(combo("Ctrl+K"), [] {});
    };
    EXPECT_EQ(after("keydown v"), "down ");
    auto rest = keys->rest();
    auto chosen_meanwhile = take("Ctrl+K");
    EXPECT_TRUE(is_free());
    EXPECT_EQ(std::system("xdotool keydown ctrl keydown m keydown k"), 0);
    rest = {};
    EXPECT_FALSE(is_free());
    EXPECT_EQ(after("keyup m keyup k keyup ctrl keyup v"), "up down up ");
    EXPECT_EQ(after("key ctrl+m ctrl+k"), "Ctrl+M Ctrl+K ");

    rest = keys->rest();
    EXPECT_EQ(std::system("xdotool keydown v"), 0);
    talk = watch("V");
    rest = {};
    EXPECT_EQ(after("keyup v key v"), "down up ");
}

TEST_F(GlobalKeysTest, AKeyThatWasLetGoBeforeTheRestEndsDoesNothingAfterwards)
{
    auto mute = take("F8");
    std::string told;
    for (int i = 0; i < 300; ++i) {
        auto rest = keys->rest();
        press({74});
        rest = {};
        told += after_press_of({});
    }
    EXPECT_EQ(told, "");
}

TEST_F(GlobalKeysTest, ALetterFollowsTheLayout)
{
    auto key = take("Ctrl+Z");
    ASSERT_EQ(std::system("setxkbmap de"), 0);
    EXPECT_EQ(after("key ctrl+y ctrl+z"), "Ctrl+Z ");
    EXPECT_EQ(after("key ctrl+y"), "");
}

TEST_F(GlobalKeysTest, OfTwoLayoutsTheOneInUseCounts)
{
    ASSERT_EQ(std::system("setxkbmap us,de"), 0);
    auto key = take("Ctrl+Z");
    // Not by xdotool, which changes the layout around each key.
    auto after_control_and = [&](xcb_keycode_t place) { return after_press_of({37, place}); };
    constexpr xcb_keycode_t place_of_y = 29, place_of_z = 52;
    while (after_control_and(place_of_z) != "Ctrl+Z ") // it hears of a change a moment later
        ;

    XServer person;
    ASSERT_TRUE(begin_xkb(person));
    xcb_xkb_latch_lock_state(person.connection(), XCB_XKB_ID_USE_CORE_KBD, 0, 0, true, 1, 0, false, 0);
    ASSERT_EQ(keyboard_state(person)->group, 1);
    while (after_control_and(place_of_y) != "Ctrl+Z ")
        ;
    EXPECT_EQ(after_control_and(place_of_z), "");
}

TEST(GlobalKeys, WithoutAnXServerNoneCanBeSet)
{
    setenv("DISPLAY", ":65000", 1);
    auto keys = linux_global_keys();
    EXPECT_EQ(keys->take({0, 0x70}, [] {}).error().message(), "The keys could not be set.");
    auto watch = keys->watch({0, 'V'}, [](bool) { ADD_FAILURE(); });
}

}
