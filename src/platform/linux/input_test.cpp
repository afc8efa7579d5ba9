#include "platform/input.h"

#include "base/clock.h"
#include "platform/clipboard.h"
#include "platform/linux/services.h"
#include "platform/linux/x_server.h"
#include "platform/linux/x_server_fixture.h"

namespace pexlo {

using InputTest = XServerTest;
using ClipboardTest = XServerTest;

TEST_F(InputTest, WorksKeysAndPointerAndLetsGoOfThem)
{
    std::uint32_t events =
        XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE | XCB_EVENT_MASK_BUTTON_PRESS;
    xcb_change_window_attributes(x, root, XCB_CW_EVENT_MASK, &events);
    finish();
    // A key's and a button's event are laid out alike.
    auto next = [&] {
        for (;;) {
            Owned<xcb_generic_event_t> event(xcb_wait_for_event(x));
            auto& key = reinterpret_cast<xcb_key_press_event_t&>(*event);
            if (key.response_type != XCB_MAPPING_NOTIFY)
                return std::tuple<int, int, int, int>(key.response_type, key.detail, key.root_x, key.root_y);
        }
    };

    auto input = linux_input();
    input->move_pointer_to(30, 40);
    input->move_pointer_by(5, -10);
    input->set_key("Unheard", true);
    input->set_key("ShiftRight", true);
    input->turn_wheel(0, -1);
    input->set_button(Input::Button::Right, true);
    input->release_all();
    EXPECT_EQ(next(), std::tuple(XCB_KEY_PRESS, 62, 35, 30));
    EXPECT_EQ(next(), std::tuple(XCB_BUTTON_PRESS, 4, 35, 30));
    EXPECT_EQ(next(), std::tuple(XCB_BUTTON_PRESS, 3, 35, 30));
    EXPECT_EQ(next(), std::tuple(XCB_KEY_RELEASE, 62, 35, 30));
}

TEST_F(ClipboardTest, TakesBackOnlyWhatIsStillTheSecret)
{
    auto paste = [](std::string format = "UTF8_STRING") {
        std::string text(200, '\0');
        auto* output = popen(("xclip -o -selection clipboard 2>/dev/null -t " + format).c_str(), "r");
        text.resize(std::fread(text.data(), 1, text.size(), output));
        pclose(output);
        return text;
    };
    auto paste_soon = [&] {
        std::string text;
        for (auto end = SystemClock().uptime() + Minutes(1); text.empty() && SystemClock().uptime() < end;)
            text = paste();
        return text;
    };
    auto clipboard = linux_clipboard(), another_program = linux_clipboard();
    auto secret = Secret::copy_of("pässword");

    // A history reads at once, whatever a text is marked as. On a busy PC it may come too late to show that.
    std::string for_a_history;
    Milliseconds begun;
    do {
        begun = SystemClock().uptime();
        ASSERT_TRUE(clipboard->copy_secret(secret));
        for_a_history = paste();
    } while (SystemClock().uptime() - begun >= Milliseconds(500));
    EXPECT_EQ(for_a_history, "");
    EXPECT_EQ(paste("x-kde-passwordManagerHint"), "secret");
    EXPECT_EQ(paste_soon(), "pässword");
    ASSERT_TRUE(another_program->copy_secret(Secret::copy_of("pässword and more")));
    EXPECT_EQ(paste_soon(), "pässword and more");
    clipboard->take_back(secret);
    EXPECT_EQ(paste(), "pässword and more");

    // As a clipboard manager does.
    ASSERT_TRUE(another_program->copy_secret(secret));
    EXPECT_EQ(paste_soon(), "pässword");
    clipboard->take_back(secret);
    EXPECT_EQ(paste(), "");

    ASSERT_TRUE(clipboard->copy_file("/clips/a b.mp4"));
    EXPECT_EQ(paste("text/uri-list"), "file:///clips/a%20b.mp4\r\n");
}

}
