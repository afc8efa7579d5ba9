/*
 * Tests the X11 side of Screens from outside: the fixture's connection opens, changes and destroys
 * plain coloured windows, and `screens` is asked what it sees of them. Most checks reduce a
 * picture to its set of colours, so that neither place nor scale matters. Requests are followed by
 * finish() before Screens is asked about their effect. Captures are polled, since next() can have
 * nothing new to give.
 */
#include "platform/screens.h"

#include <set>
#include <thread>

#include <gmock/gmock.h>
#include <xcb/randr.h>
#include <xcb/xcbext.h>
#include <xcb/xtest.h>

#include "platform/linux/services.h"
#include "platform/linux/x_server_fixture.h"

namespace pexlo {

namespace {

using testing::ElementsAre;

// As 0xRRGGBB, the form in which colours_of puts its values together.
constexpr std::uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff, black = 0;

std::set<std::uint32_t> colours_of(PixelView picture)
{
    std::set<std::uint32_t> colours;
    for (std::size_t y = 0; y < picture.size.height; ++y)
        for (std::size_t x = 0; x < picture.size.width; ++x) {
            // Rows may be longer than their pixels, so the stride decides where one begins.
            const auto* pixel = picture.bytes + y * picture.stride + x * 4;
            // The bytes lie as blue, green, red: a red pixel has 255 in the third and gives
            // 0xff0000. Alpha is left out.
            colours.insert(pixel[0] | pixel[1] << 8 | pixel[2] << 16);
        }
    return colours;
}

// The pointer rests in the middle of the screen, far from these windows.
class ScreensTest : public XServerTest {
protected:
    // Without a colour it is one that hangs: nothing draws it.
    xcb_window_t open(xcb_rectangle_t place, std::optional<std::uint32_t> colour,
                      xcb_window_t parent = XCB_NONE)
    {
        // The server itself paints a background pixel, so a window with a colour has contents
        // without any drawing by the test. Without that attribute the server paints nothing.
        auto window = xcb_generate_id(x);
        xcb_create_window(x, XCB_COPY_FROM_PARENT, window, parent ? parent : root, place.x, place.y,
                          place.width, place.height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          colour ? XCB_CW_BACK_PIXEL : 0, colour ? &*colour : nullptr);
        xcb_map_window(x, window);
        finish();
        return window;
    }
    void resize(xcb_window_t window, std::uint32_t width)
    {
        xcb_configure_window(x, window, XCB_CONFIG_WINDOW_WIDTH, &width);
        finish();
    }
    // By hand: xcb's own function for it sends garbage.
    void add_monitor(std::string_view name, std::int16_t left)
    {
        // Request and monitor lie directly behind each other, as they are sent. Fields not named
        // are zero, so the monitor has no outputs.
        struct {
            xcb_randr_set_monitor_request_t head;
            xcb_randr_monitor_info_t monitor;
        } request{{.window = root}, {.name = atom(name), .x = left, .width = 100, .height = 50}};
        // xcb_send_request uses the two entries before the pointer it is given for itself, so
        // these must exist and the data starts at the third.
        iovec parts[3] = {{}, {}, {&request, sizeof request}};
        xcb_protocol_request_t kind{1, &xcb_randr_id, XCB_RANDR_SET_MONITOR, true};
        xcb_send_request(x, 0, parts + 2, &kind);
    }
    static CaptureSource source(xcb_window_t window) { return {CaptureSource::Kind::Window, window}; }
    // Waits until the capture has a picture. There is no time limit, so a capture that never gives
    // one hangs the test.
    static PixelView next_picture(Capture& capture)
    {
        for (;; std::this_thread::yield())
            if (auto picture = capture.next().value())
                return *picture;
    }

    std::shared_ptr<Screens> screens = linux_screens();
};

TEST_F(ScreensTest, WhatCoversAWindowIsNeverInItsPictures)
{
    // The blue window opened last covers both of these from x = 40 on. The green child lies wholly
    // beneath it, so finding green shows that the window's own contents are read and not the
    // screen.
    auto drawn = open({0, 0, 80, 60}, red), hanging = open({0, 70, 80, 60}, std::nullopt);
    open({50, 0, 20, 20}, green, drawn);
    open({40, 0, 100, 200}, blue);
    EXPECT_THAT(colours_of(screens->picture(source(drawn), {384, 216}).value()), ElementsAre(green, red));

    auto capture = screens->capture(source(hanging)).value();
    EXPECT_FALSE(colours_of(next_picture(*capture)).contains(blue));
    // At this width still more of the window lies beneath the blue one. Pictures of the old size
    // may come first, and they must be free of blue as well.
    resize(hanging, 120);
    for (PixelView picture; picture.size.width != 120;)
        EXPECT_FALSE(colours_of(picture = next_picture(*capture)).contains(blue));
}

TEST_F(ScreensTest, AWindowIsFollowedThroughItsLife)
{
    // The window is put into _NET_CLIENT_LIST next, so that it stays listed, as minimized, once it
    // is unmapped.
    auto window = open({0, 0, 80, 60}, red);
    set(root, "_NET_CLIENT_LIST", XCB_ATOM_WINDOW, window);
    finish();
    auto capture = screens->capture(source(window)).value();
    EXPECT_THAT(colours_of(next_picture(*capture)), ElementsAre(red));
    // Nothing has changed since the last picture, so there is no new one.
    EXPECT_FALSE(capture->next().value());

    // Colour and size change while the window is hidden. The capture must stay silent until it is
    // mapped again and then show both changes at once.
    xcb_unmap_window(x, window);
    xcb_change_window_attributes(x, window, XCB_CW_BACK_PIXEL, &green);
    resize(window, 100);
    EXPECT_FALSE(capture->next().value());
    EXPECT_TRUE(screens->windows().at(0).minimized);
    // A single picture does not wait for the window to come back.
    EXPECT_FALSE(screens->picture(source(window), {384, 216}));
    xcb_map_window(x, window);
    finish();
    auto restored = next_picture(*capture);
    EXPECT_EQ(restored.size, (PixelSize{100, 60}));
    EXPECT_THAT(colours_of(restored), ElementsAre(green));

    // Moves the pointer into the window. The window is all green, so black can only come from the
    // pointer drawn into the picture.
    xcb_test_fake_input(x, XCB_MOTION_NOTIFY, 0, XCB_CURRENT_TIME, root, 50, 30, 0);
    finish();
    EXPECT_TRUE(colours_of(next_picture(*capture)).contains(black));

    xcb_destroy_window(x, window);
    finish();
    // Some results may still come before the window is known to be gone; the loop ends with the
    // first error.
    while (capture->next())
        std::this_thread::yield();
    EXPECT_THAT(screens->windows(), testing::IsEmpty()); // although the list still names it
    EXPECT_FALSE(screens->capture(source(window)));
}

TEST_F(ScreensTest, AWindowThatIsTakenAwayCountsAsGone)
{
    // Unlike in the test before, no client list names this window, so unmapping it means the end
    // and not that it is minimized.
    auto window = open({0, 0, 80, 60}, red);
    auto capture = screens->capture(source(window)).value();
    xcb_unmap_window(x, window);
    finish();
    auto picture = capture->next();
    // Until the error arrives, each result must be empty: no picture of a hidden window.
    for (; picture; picture = capture->next())
        EXPECT_FALSE(*picture);
    EXPECT_EQ(picture.error().message(), "That window is gone. Choose another one.");
}

TEST_F(ScreensTest, OddTitlesAndIconsCostNoOtherWindow)
{
    // The first icon list holds 1 by 1, 2 by 1 and a 9 by 9 that lacks most of its values: the
    // larger whole one wins and is not enlarged to 64. In the second, 0x10000 * 0x10000 would be 0
    // in 32 bits. The third claims the greatest possible sides, and the last has no width.
    struct Case {
        std::string_view title, type, read_as;
        std::vector<std::uint32_t> icons;
        std::optional<PixelSize> icon;
    } cases[] = {
        {"Caf\xe9", "STRING", "Café", {1, 1, red, 2, 1, red, red, 9, 9, red}, PixelSize{2, 1}},
        {"a\xffz", "UTF8_STRING", "a\uFFFDz", {0x10000, 0x10000, red}},
        {"", "UTF8_STRING", "", {0xffffffff, 0xffffffff, red, red}},
        {"Ö", "UTF8_STRING", "Ö", {0, 5, red}},
    };
    for (const auto& [title, type, read_as, icons, icon] : cases) {
        auto window = open({0, 0, 10, 10}, red);
        // Only WM_NAME is set, so the title comes from the fallback, with the type of the case.
        xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, atom(type), 8,
                            static_cast<std::uint32_t>(title.size()), title.data());
        xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, atom("_NET_WM_ICON"), XCB_ATOM_CARDINAL, 32,
                            static_cast<std::uint32_t>(icons.size()), icons.data());
        finish();
        // Relies on the newest window being listed last.
        EXPECT_EQ(screens->windows().back().title, read_as);
        EXPECT_EQ(
            screens->window_icon(window, 64).transform([](const Pixels& pixels) { return pixels.size; }),
            icon);
    }
}

TEST_F(ScreensTest, TheDesktopsPanelAndBackgroundAreNoWindows)
{
    // All three are opened alike and differ only in the type, and just the NORMAL one may be left.
    for (std::string type : {"DESKTOP", "DOCK", "NORMAL"})
        set(open({0, 0, 10, 10}, red), "_NET_WM_WINDOW_TYPE", XCB_ATOM_ATOM,
            atom("_NET_WM_WINDOW_TYPE_" + type));
    finish();
    EXPECT_EQ(screens->windows().size(), 1);
}

TEST_F(ScreensTest, AMonitorsCaptureFollowsClicksOnRequest)
{
    // Two monitors of 100 by 50 side by side, each filled by a window of its own colour, so the
    // colour tells which one is captured.
    add_monitor("left", 0);
    add_monitor("right", 100);
    open({0, 0, 100, 50}, red);
    open({100, 0, 100, 50}, green);
    // A monitor is identified by the atom of its name.
    auto capture = screens->capture({CaptureSource::Kind::Monitor, atom("left")}).value();
    EXPECT_THAT(colours_of(next_picture(*capture)), ElementsAre(red));

    capture->follow_clicks(true);
    // The pointer is now on the right monitor, but moving alone must not switch the capture; it
    // takes the click below.
    xcb_warp_pointer(x, XCB_NONE, root, 0, 0, 0, 0, 150, 20);
    finish();
    EXPECT_FALSE(capture->next().value());
    // For a button the server ignores the coordinates, so the click happens where the pointer
    // stands, at 150, 20.
    xcb_test_fake_input(x, XCB_BUTTON_PRESS, 1, XCB_CURRENT_TIME, root, 0, 0, 0);
    finish();
    EXPECT_TRUE(colours_of(next_picture(*capture)).contains(green));
}

// Its pictures would be black.
TEST_F(ScreensTest, UnderWaylandNoMonitorCanBeSeen)
{
    // Without either variable the server's one monitor is listed, which shows that the empty lists
    // below come from the variables.
    EXPECT_EQ(screens->monitors().size(), 1);
    for (auto [name, value] : {std::pair("XDG_SESSION_TYPE", "wayland"), {"WAYLAND_DISPLAY", "wayland-1"}}) {
        setenv(name, value, 1);
        EXPECT_THAT(screens->monitors(), testing::IsEmpty()) << name;
        // Removed again so that the next round has only its own variable, since each must be
        // enough alone, and later tests have none.
        unsetenv(name);
    }
}

}

}
