// One connection to the X server. Every request gives its reply or none, whatever happened to the window or
// the server meanwhile. For one thread at a time.
#pragma once

#include <cstdlib>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <xcb/xcb.h>

#include "base/guarded.h"
#include "platform/processes.h"

namespace pexlo {

struct FreeReply {
    void operator()(void* reply) const { std::free(reply); }
};
template <class Reply>
using Owned = std::unique_ptr<Reply, FreeReply>;

class XServer {
public:
    XServer();

    bool works() const { return !xcb_connection_has_error(connection_.get()); }
    xcb_connection_t* connection() const { return connection_.get(); }
    const xcb_screen_t& screen() const { return *screen_; }
    bool has(xcb_extension_t* extension) const;

    // Sends a request and waits: `ask(xcb_get_geometry, xcb_get_geometry_reply, window)`.
    template <class Request, class Reply, class Cookie, class... Arguments>
    Owned<Reply> ask(Request request, Reply* (*reply)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                     Arguments... arguments) const
    {
        return Owned<Reply>(reply(connection(), request(connection(), arguments...), nullptr));
    }

    // Waits for a checked request; false when the server refused it.
    bool happened(xcb_void_cookie_t asked) const;
    // These two may be called beside the thread that asks. Waits; none once the connection has ended.
    Owned<xcb_generic_event_t> next_event() const;
    void hang_up() const;

    xcb_atom_t atom(std::string_view name) const;
    // A property that is a list of 32-bit values: numbers, windows or atoms.
    std::vector<std::uint32_t> property(xcb_window_t window, std::string_view name,
                                        std::uint32_t most = 4096) const;
    // None for a window that is gone.
    Owned<xcb_get_window_attributes_reply_t> attributes(xcb_window_t window) const;

    std::optional<ProcessId> process_of(xcb_window_t window) const;
    // The windows that people see as such; without a window manager, what lies directly on the screen.
    std::vector<xcb_window_t> windows() const;
    std::optional<xcb_window_t> active_window() const;
    std::uint32_t idle_millis() const;
    // As a click on its closing button would; a window that knows no such request loses its connection.
    void close(xcb_window_t window) const;

private:
    struct Disconnect {
        void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
    };

    bool is_shown(xcb_window_t window) const;
    bool is_window_managers(xcb_window_t window) const;

    std::unique_ptr<xcb_connection_t, Disconnect> connection_;
    const xcb_screen_t* screen_ = nullptr;
    mutable std::map<std::string, xcb_atom_t, std::less<>> atoms_;
    bool has_clients_ = false, has_idle_time_ = false;
};

// Then the X server has only some of the windows, no picture of the screen, and the keys only while one of
// its own windows has the keyboard.
bool is_wayland_session();

// For questions that come again and again, from any thread. A server that went away is looked for again.
class KeptXServer {
public:
    // What the question gives; nothing, 0 or false without a server.
    template <class Question>
    std::invoke_result_t<Question, const XServer&> ask(Question&& question)
    {
        auto server = server_.lock();
        if (!*server || !(*server)->works())
            *server = std::make_unique<XServer>();
        return (*server)->works() ? question(**server) : std::invoke_result_t<Question, const XServer&>{};
    }

private:
    Guarded<std::unique_ptr<XServer>> server_;
};

}
