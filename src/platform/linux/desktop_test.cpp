/*
 * Runs the Linux desktop object against an X server and a session bus while the tests play the
 * window manager, the other windows and the screen locker. They write the properties that such
 * programs would set on the root and on windows, then compare what the object reports. Changes on
 * the fixture's connection are followed by finish() before the next question.
 */
#include "platform/desktop.h"

#include <semaphore>

#include "platform/linux/services.h"
#include "platform/linux/session_bus_fixture.h"
#include "platform/linux/x_server_fixture.h"

namespace pexlo {

using DesktopTest = XServerTest;

TEST_F(DesktopTest, KnowsWhoseWindowIsInFrontAndAsksItToClose)
{
    auto desktop = linux_desktop();
    // Starts at zero, so acquire() below blocks until the watcher has reported a change at least
    // once.
    std::counting_semaphore changes(0);
    auto watch = desktop->watch_front([&] { changes.release(); });
    auto window = xcb_generate_id(x);
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, root, 3, 4, 9, 8, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    set(window, "WM_PROTOCOLS", XCB_ATOM_ATOM, atom("WM_DELETE_WINDOW"));
    set(window, "_NET_WM_STATE", XCB_ATOM_ATOM, atom("_NET_WM_STATE_FULLSCREEN"));
    set(root, "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, window);
    finish();
    EXPECT_EQ(desktop->foreground_process(), own);
    changes.acquire();
    EXPECT_EQ(desktop->front_window().value().area, (FrontWindow::Area{3, 4, 9, 8}));
    EXPECT_TRUE(desktop->full_screen());
    EXPECT_FALSE(desktop->locked());
    set(root, "_SCREENSAVER_STATUS", XCB_ATOM_INTEGER, atom("LOCK"));
    finish();
    // The status on the root outlives the locker that wrote it. LOCK therefore counts only once a
    // window carries _SCREENSAVER_VERSION, which the next step adds.
    EXPECT_FALSE(desktop->locked()) << "whoever locked it was ended";
    set(window, "_SCREENSAVER_VERSION", XCB_ATOM_STRING, 0);
    finish();
    EXPECT_TRUE(desktop->locked());
    EXPECT_EQ(desktop->windows_of(std::vector{own}, true), 0); // it is not on the screen yet

    xcb_map_window(x, window);
    finish();
    // Another process id must match nothing, although the window is now mapped.
    EXPECT_EQ(desktop->windows_of(std::vector{own + 1}, true), 0);
    EXPECT_EQ(desktop->windows_of(std::vector{own}, true), 1);
    // The window was created without an event mask, so the request to close is the event expected
    // here. The wait blocks if none is sent.
    auto* event = xcb_wait_for_event(x);
    // The top bit marks events that another client sent. A client message is 33 and arrives as
    // 161; the mask gives 33 again.
    ASSERT_EQ(event->response_type & 0x7f, XCB_CLIENT_MESSAGE);
    EXPECT_EQ(reinterpret_cast<xcb_client_message_event_t*>(event)->data.data32[0], atom("WM_DELETE_WINDOW"));
    std::free(event);

    // Some window managers never take its name back.
    xcb_destroy_window(x, window);
    finish();
    // The root's _NET_ACTIVE_WINDOW still holds the id of the destroyed window, which must not be
    // taken for a window in front.
    EXPECT_EQ(desktop->foreground_process(), std::nullopt);
}

TEST_F(DesktopTest, AWindowThatTheWindowManagerDoesNotKnowMayBeInFront)
{
    // A second connection plays the window manager, because the X server gives every client its
    // own range of window ids.
    auto* manager = xcb_connect(nullptr, nullptr);
    auto show_with_keyboard = [&](xcb_connection_t* owner) {
        auto window = xcb_generate_id(owner);
        std::uint32_t unmanaged = 1;
        xcb_create_window(owner, XCB_COPY_FROM_PARENT, window, root, 0, 0, 9, 8, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_OVERRIDE_REDIRECT,
                          &unmanaged);
        xcb_map_window(owner, window);
        // Focus can go only to a window that is viewable, hence the mapping first. Checking the
        // request waits until the server has handled it; the result is null on success, which free
        // accepts.
        std::free(xcb_request_check(owner, xcb_set_input_focus_checked(owner, XCB_INPUT_FOCUS_POINTER_ROOT,
                                                                       window, XCB_CURRENT_TIME)));
        return window;
    };
    auto desktop = linux_desktop();
    set(root, "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, XCB_NONE);
    show_with_keyboard(x);
    finish();
    EXPECT_EQ(desktop->foreground_process(), own);

    // It takes the keyboard itself where no window shall have it.
    set(root, "_NET_SUPPORTING_WM_CHECK", XCB_ATOM_WINDOW, xcb_generate_id(manager));
    finish();
    show_with_keyboard(manager);
    EXPECT_EQ(desktop->foreground_process(), std::nullopt);
    xcb_disconnect(manager);
}

TEST(Desktop, ALockerThatIsTooBusyToAnswerIsLocking)
{
    SessionBus bus;
    auto locker = bus.program_called("org.mate.ScreenSaver");
    // A filter owns the message it is given, and returning null drops it. Without this GLib would
    // answer an unknown call with an error by itself, and the locker would not seem busy.
    auto drop = [](GDBusConnection*, GDBusMessage* message, gboolean, void*) -> GDBusMessage* {
        g_object_unref(message);
        return nullptr;
    };
    g_dbus_connection_add_filter(locker.get(), drop, nullptr, nullptr);
    EXPECT_TRUE(linux_desktop()->locked());
}

// Started from a console, or after the X server went away: there are no windows, and the program goes on.
TEST(Desktop, WithoutAnXServerHasNoWindows)
{
    setenv("DISPLAY", ":65000", 1);
    auto desktop = linux_desktop();
    // The second round makes sure that the answers stay the same after the first failure.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(desktop->foreground_process(), std::nullopt);
        EXPECT_EQ(desktop->idle_seconds(), 0);
        EXPECT_EQ(desktop->windows_of(std::vector<ProcessId>{1}, true), 0);
        EXPECT_FALSE(desktop->full_screen());
    }
}

}
