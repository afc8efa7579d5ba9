#include "platform/desktop.h"

#include <csignal>
#include <cstdlib>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include "platform/linux/services.h"

namespace pexlo {

namespace {

// An X server for one test, without a window manager: the test says what one would.
class DesktopTest : public testing::Test {
protected:
    DesktopTest()
    {
        int report[2];
        EXPECT_EQ(pipe(report), 0);
        server_ = fork();
        if (server_ == 0) {
            auto descriptor = std::to_string(report[1]);
            execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-nolisten", "tcp", "-terminate",
                   nullptr);
            _exit(127);
        }
        close(report[1]);
        std::string display = ":";
        for (char digit; read(report[0], &digit, 1) == 1 && digit != '\n';)
            display += digit;
        close(report[0]);
        setenv("DISPLAY", display.c_str(), 1);
        x = xcb_connect(nullptr, nullptr);
        EXPECT_FALSE(xcb_connection_has_error(x));
        root = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
    }
    ~DesktopTest() override
    {
        xcb_disconnect(x);
        kill(server_, SIGTERM);
        waitpid(server_, nullptr, 0);
    }

    xcb_atom_t atom(std::string_view name)
    {
        auto asked = xcb_intern_atom(x, false, static_cast<std::uint16_t>(name.size()), name.data());
        auto* reply = xcb_intern_atom_reply(x, asked, nullptr);
        auto known = reply->atom;
        std::free(reply);
        return known;
    }
    void set(xcb_window_t window, std::string_view property, xcb_atom_t type, std::uint32_t value)
    {
        xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, atom(property), type, 32, 1, &value);
    }
    // All that was asked of the server before has happened then.
    void finish() { atom("finished"); }

    xcb_connection_t* x = nullptr;
    xcb_window_t root = 0;
    ProcessId own = static_cast<ProcessId>(getpid());

private:
    pid_t server_ = -1;
};

}

TEST_F(DesktopTest, KnowsWhoseWindowIsInFrontAndAsksItToClose)
{
    auto desktop = linux_desktop();
    auto window = xcb_generate_id(x);
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, root, 0, 0, 9, 9, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
    set(window, "WM_PROTOCOLS", XCB_ATOM_ATOM, atom("WM_DELETE_WINDOW"));
    set(window, "_NET_WM_STATE", XCB_ATOM_ATOM, atom("_NET_WM_STATE_FULLSCREEN"));
    set(root, "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, window);
    finish();
    EXPECT_EQ(desktop->foreground_process(), own);
    EXPECT_TRUE(desktop->full_screen());
    EXPECT_EQ(desktop->windows_of(std::vector{own}, true), 0); // it is not on the screen yet

    xcb_map_window(x, window);
    finish();
    EXPECT_EQ(desktop->windows_of(std::vector{own + 1}, true), 0);
    EXPECT_EQ(desktop->windows_of(std::vector{own}, true), 1);
    auto* event = xcb_wait_for_event(x);
    ASSERT_EQ(event->response_type & 0x7f, XCB_CLIENT_MESSAGE);
    EXPECT_EQ(reinterpret_cast<xcb_client_message_event_t*>(event)->data.data32[0], atom("WM_DELETE_WINDOW"));
    std::free(event);

    // Some window managers never take its name back.
    xcb_destroy_window(x, window);
    finish();
    EXPECT_EQ(desktop->foreground_process(), std::nullopt);
}

// Started from a console, or after the X server went away: there are no windows, and the program goes on.
TEST(Desktop, WithoutAnXServerHasNoWindows)
{
    setenv("DISPLAY", ":65000", 1);
    auto desktop = linux_desktop();
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(desktop->foreground_process(), std::nullopt);
        EXPECT_EQ(desktop->idle_seconds(), 0);
        EXPECT_EQ(desktop->windows_of(std::vector<ProcessId>{1}, true), 0);
        EXPECT_FALSE(desktop->full_screen());
    }
}

}
