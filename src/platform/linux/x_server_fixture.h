/*
 * Starts an Xvfb process for a test, learns its display number through a pipe and connects to it
 * as a plain client. DISPLAY then leads code under test to the same server. The test plays the
 * window manager by setting properties with set(), and calls finish() before another connection
 * reads them.
 */
#pragma once

#include <csignal>
#include <cstdlib>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include "platform/processes.h"

namespace pexlo {

// An X server for one test, without a window manager: the test says what one would.
class XServerTest : public testing::Test {
protected:
    XServerTest()
    {
        int report[2];
        EXPECT_EQ(pipe(report), 0);
        server_ = fork();
        if (server_ == 0) {
            auto descriptor = std::to_string(report[1]);
            // Xvfb picks a free display and writes its number and a newline to the descriptor.
            // With -terminate it ends after its last client, so x keeps it alive between other
            // connections.
            execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-nolisten", "tcp", "-terminate",
                   nullptr);
            _exit(127);
        }
        // Otherwise the read below would never see the end of the pipe if Xvfb failed to start.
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
    ~XServerTest() override
    {
        xcb_disconnect(x);
        kill(server_, SIGTERM);
        // Reaps the child, so no zombie stays behind.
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
