/*
 * Tests the overlay with a fake desktop, shell, keyboard and clock. The fixture turns the overlay
 * on with a game in front; the tests then press keys, bring other programs to the front or set a
 * voice, and look at whether the two windows are shown, hidden or gone. The last test checks the
 * card's place by itself, without a core.
 */
#include "overlay/overlay.h"

#include "calls/calls_fixture.h"

namespace pexlo {

using testing::ElementsAre, testing::IsEmpty;

namespace {

constexpr ProcessId game = 50, browser = 60;

class OverlayTest : public CallsTest {
protected:
    OverlayTest()
    {
        begin();
        change([](OverlaySettings& settings) { settings.enabled = true; });
        bring(game);
    }

    void begin()
    {
        // Puts a new `Overlay` into the core, so a test can call `begin` again to have the stored
        // settings read anew.
        make_overlay(*core);
        begin_overlay(*core);
    }
    void change(const std::function<void(OverlaySettings&)>& edit)
    {
        ASSERT_TRUE(core->overlay->change(edit));
    }
    void bring(ProcessId process)
    {
        // Set before the news goes out, because the overlay looks up the front window when it
        // hears it.
        pc.desktop->foreground = process;
        pc.desktop->front_changed();
    }
    std::string state_of(std::string_view label)
    {
        auto window = shell.window(label);
        // "hidden" means that the window still exists and can be shown again; "gone" means that
        // there is none.
        return !window ? "gone" : window->is_visible ? "shown" : "hidden";
    }

    // The second person is left out by the card, whose voice is later expected to hold one.
    VoiceShown voice{"Squad", {{"kora", "Kora"}, {"No Name", "Dropped"}}};
};

}

TEST_F(OverlayTest, StoredSettingsAreBroughtIntoRangeAndApplied)
{
    // Has to be stored before `begin`, since the record is read only while the `Overlay` is built.
    // "center" is no side and falls back to the first choice.
    ASSERT_TRUE(core->store->kv_set("overlay", R"({"enabled": true, "side": "center", "opacity": 5,
        "panelKey": "  F9 ", "voiceAt": [1.5, -0.2], "notesAt": [0.25, 0.75]})"));
    start();
    begin();
    EXPECT_EQ(to_json(core->overlay->settings.copy()),
              to_json(OverlaySettings{.enabled = true,
                                      .opacity = 30,
                                      .panelKey = "F9",
                                      .voiceAt = ScreenPlace{1, 0},
                                      .notesAt = ScreenPlace{0.25, 0.75}}));
    EXPECT_EQ(core->toasts->placement.copy(), (Point{0.25, 0.75}));
    EXPECT_TRUE(keys->press("F9"));

    // A key that cannot be had does not make the change fail; the view tells of it. Without the
    // panel no key is wanted, and the error goes too.
    keys->of_other_programs = {"F10"};
    change([](OverlaySettings& settings) { settings.panelKey = "F10"; });
    EXPECT_EQ(core->overlay->view().keyError, "Another program already uses that key.");
    change([](OverlaySettings& settings) { settings.panel = false; });
    EXPECT_EQ(core->overlay->view().keyError, std::nullopt);
    EXPECT_EQ(state_of("overlay"), "gone");
}

TEST_F(OverlayTest, ThePanelGivesTheKeyboardBackUnlessAnotherProgramTookIt)
{
    keys->press("Alt+M");
    EXPECT_EQ(shell.window("overlay")->area, shell.monitor.area);
    EXPECT_TRUE(shell.window("overlay")->has_focus);
    EXPECT_THAT(sent("keybind"), IsEmpty());
    // Pexlo's own process in front is the panel itself having the keyboard, so it must not hide.
    bring(pc.processes->own());
    EXPECT_EQ(state_of("overlay"), "shown");
    keys->press("Alt+M");
    EXPECT_EQ(state_of("overlay"), "hidden");

    keys->press("Alt+M");
    bring(browser);
    EXPECT_EQ(state_of("overlay"), "hidden");
    // One entry for two hidings: closing by key brought the game back, while the browser was left
    // in front.
    EXPECT_THAT(pc.desktop->brought_to_front.copy(), ElementsAre(game));
}

TEST_F(OverlayTest, ThePanelMakesWayForWhatWasOpenedFromIt)
{
    keys->press("Alt+M");
    ASSERT_TRUE(core->windows->open_call("kora", "Kora", "voice"));
    shell.window("call-kora")->focus();
    EXPECT_EQ(state_of("overlay"), "shown") << "the news was late, and the panel has the keyboard by now";
    // Cleared by hand, since focusing another window of the fake shell does not do it. Only then
    // does the call's focus count as news.
    shell.window("overlay")->has_focus = false;
    shell.window("call-kora")->focus();
    EXPECT_EQ(state_of("overlay"), "hidden");
    // The game is not brought forward, as it would cover the call that was just opened.
    EXPECT_THAT(pc.desktop->brought_to_front.copy(), IsEmpty());
}

TEST_F(OverlayTest, AHiddenPanelGoesAfterFiveMinutes)
{
    keys->press("Alt+M");
    keys->press("Alt+M");
    // The countdown runs elsewhere, so the clock may move only once somebody sleeps on it. 299
    // seconds are not enough; one more makes the five minutes.
    clock->await_sleepers(1);
    clock->advance(Seconds(299));
    clock->await_sleepers(1);
    EXPECT_TRUE(shell.find("overlay"));
    clock->advance(Seconds(1));
    // The window is destroyed on another thread, some time after the clock has moved.
    while (shell.find("overlay"))
        std::this_thread::yield();
}

TEST_F(OverlayTest, TheCardStandsOverAGameForAsLongAsItsVoiceLasts)
{
    ASSERT_TRUE(core->windows->open_call("kora", "Kora", "voice"));
    core->overlay->card.set_voice("call-kora", voice);
    // A voice alone does not bring up the card; a game has to be known as well.
    EXPECT_EQ(state_of("overlay-voice"), "gone");
    core->library->games_seen.emit({game});
    EXPECT_EQ(state_of("overlay-voice"), "shown");
    EXPECT_TRUE(shell.window("overlay-voice")->click_through);
    EXPECT_EQ(core->overlay->card.voice()->people.size(), 1);
    bring(browser);
    EXPECT_EQ(state_of("overlay-voice"), "hidden");
    bring(game);
    EXPECT_EQ(state_of("overlay-voice"), "shown");

    shell.window("overlay-voice")->set_listening("overlay:voice", true);
    // The same voice again changes nothing, and neither does the main window ending a voice that
    // it never had. The page must not hear of either.
    core->overlay->card.set_voice("call-kora", voice);
    core->overlay->card.set_voice("main", std::nullopt);
    EXPECT_THAT(sent("overlay:voice"), IsEmpty());
    // The call window ends its voice just by going away: the page hears it once, and then the card
    // goes.
    shell.window("call-kora")->destroy();
    EXPECT_THAT(sent("overlay:voice"), ElementsAre("overlay-voice null"));
    EXPECT_EQ(state_of("overlay-voice"), "gone");
}

TEST(VoiceCard, HasItsPlaceOnTheGamesMonitor)
{
    // The monitor starts at 1920, so each x includes that: 1932 is 12 from its left edge, and 3545
    // + 283 = 3828 is 12 from its right one. Two people give a height of 130; three in the large
    // size give 204, which is 170 times 1.2. The place [1, 1] ends exactly in the corner, as 3604
    // + 236 = 3840 and 950 + 130 = 1080.
    const std::tuple<OverlaySettings, std::size_t, Rect> cases[] = {
        {{}, 0, {1932, 129, 236, 90}},
        {{.side = "right", .place = "bottom", .size = "large"}, 3, {3545, 724, 283, 204}},
        {{.place = "middle", .names = false}, 12, {1932, 318, 64, 444}},
        {{.voiceAt = ScreenPlace{1, 1}}, 2, {3604, 950, 236, 130}},
    };
    for (const auto& [settings, people, place] : cases)
        EXPECT_EQ(voice_card_place(settings, people, {1920, 0, 1920, 1080}), place) << to_json(settings);
}

}
