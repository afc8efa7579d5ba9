// Windows as the X server and the window manager tell of them. Where there is no X server, there are none.
#include "platform/desktop.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <span>
#include <thread>

#include "base/guarded.h"
#include "base/thread_name.h"
#include "platform/linux/services.h"
#include "platform/linux/session_bus.h"
#include "platform/linux/x_capture.h"

namespace pexlo {

namespace {

// Tells whether the X server accepted the change of focus. What the window manager makes of the
// message stays unknown.
bool activate(const XServer& server, xcb_window_t window)
{
    if (!server.attributes(window))
        return false;
    // Asked as a task bar asks, which window managers do not take for stealing the keyboard.
    constexpr std::uint32_t by_the_person = 2;
    xcb_client_message_event_t request = {};
    request.response_type = XCB_CLIENT_MESSAGE;
    request.format = 32;
    request.window = window;
    request.type = server.atom("_NET_ACTIVE_WINDOW");
    request.data.data32[0] = by_the_person;
    // Window managers listen on the root window with these masks, so the request goes there and
    // names its window inside the message.
    xcb_send_event(server.connection(), false, server.screen().root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&request));
    // A window manager that did not notice the keyboard's absence would leave it where it is.
    return server.happened(xcb_set_input_focus_checked(server.connection(), XCB_INPUT_FOCUS_POINTER_ROOT,
                                                       window, XCB_CURRENT_TIME));
}

// Each desktop's locker has a name of its own. None is started by the question. Nothing is known when one of
// them does not answer.
std::optional<bool> a_desktops_locker_is_active()
{
    auto bus = connect_to_session_bus();
    // Without a bus there is no locker to ask, which is a plain no and not the "nothing is known"
    // of a silent one.
    if (!bus)
        return false;
    // The result if no locker says yes: false until one times out, then empty. A later yes still
    // wins, so a silent gnome and an active mate give true.
    std::optional<bool> none = false;
    for (std::string desktop : {"cinnamon", "freedesktop", "gnome", "mate", "xfce"}) {
        auto name = "org." + desktop + ".ScreenSaver", path = "/org/" + desktop + "/ScreenSaver";
        constexpr int patience = 300; // milliseconds
        g_autoptr(GError) failure = nullptr;
        // A name that nobody owns fails at once with another error and counts as not active. With
        // five names at 300 ms, the calls wait about 1.5 seconds at worst.
        g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
            bus.get(), name.c_str(), path.c_str(), name.c_str(), "GetActive", nullptr, G_VARIANT_TYPE("(b)"),
            G_DBUS_CALL_FLAGS_NO_AUTO_START, patience, nullptr, &failure);
        if (g_error_matches(failure, G_IO_ERROR, G_IO_ERROR_TIMED_OUT))
            none.reset();
        gboolean active = false;
        if (answer)
            g_variant_get(answer, "(b)", &active);
        if (active)
            return true;
    }
    return none;
}

bool xscreensaver_is_active(const XServer& server)
{
    auto root = server.screen().root;
    auto status = server.property(root, "_SCREENSAVER_STATUS");
    if (status.empty() || status[0] == 0)
        return false;
    // Where it was ended while the screen was locked, this stays as it was. Its own window does not.
    auto below = server.ask(xcb_query_tree, xcb_query_tree_reply, root);
    return below && std::ranges::any_of(std::span(xcb_query_tree_children(below.get()), below->children_len),
                                        [&](xcb_window_t window) {
                                            // A length of 0 asks for no content. The type alone
                                            // tells whether the window has the property: it is
                                            // XCB_ATOM_NONE where it has not.
                                            auto version = server.ask(
                                                xcb_get_property, xcb_get_property_reply, false, window,
                                                server.atom("_SCREENSAVER_VERSION"), XCB_ATOM_ANY, 0, 0);
                                            return version && version->type != XCB_ATOM_NONE;
                                        });
}

class LinuxDesktop final : public Desktop {
public:
    std::optional<ProcessId> foreground_process() override
    {
        return server_.ask([](const XServer& server) -> std::optional<ProcessId> {
            auto window = server.active_window();
            return window ? server.process_of(*window) : std::nullopt;
        });
    }

    std::optional<FrontWindow> front_window() override
    {
        return server_.ask([](const XServer& server) -> std::optional<FrontWindow> {
            auto window = server.active_window();
            auto area = window ? area_of(server, *window) : std::nullopt;
            // A window without a known area is not reported at all, whereas one without a known
            // process is, with that field empty.
            if (!area)
                return std::nullopt;
            auto [x, y, size] = *area;
            return FrontWindow{*window,
                               server.process_of(*window),
                               {x, y, static_cast<int>(size.width), static_cast<int>(size.height)}};
        });
    }

    void bring_to_front(std::uint64_t window) override
    {
        server_.ask(
            [&](const XServer& server) { return activate(server, static_cast<xcb_window_t>(window)); });
    }

    // For keys, the active window decides; for any other aim, the windows under the pointer do.
    // Another window of the same process counts as the one that was meant.
    bool reaches(Aim aim, std::uint64_t window) override
    {
        return server_.ask([&](const XServer& server) {
            auto process = server.process_of(static_cast<xcb_window_t>(window));
            auto is_its = [&](xcb_window_t other) {
                // Without the check of process, two windows whose processes are both unknown would
                // pass for relatives.
                return other == window || (process && server.process_of(other) == process);
            };
            if (aim == Aim::Keys) {
                auto active = server.active_window();
                return active && is_its(*active);
            }
            // They lie in one another: the frame, the window, perhaps one that another process draws in it.
            for (auto at = server.screen().root;;) {
                // The answer's child is the window directly inside this one that holds the
                // pointer, so the walk goes from the root to the frame to the window. It ends in
                // false where no child lies under the pointer.
                auto pointer = server.ask(xcb_query_pointer, xcb_query_pointer_reply, at);
                if (!pointer || !pointer->child)
                    return false;
                at = pointer->child;
                if (is_its(at))
                    return true;
            }
        });
    }

    Hold watch_front(std::function<void()> changed) override
    {
        // A connection of its own, because the thread below spends its life blocked in waiting for
        // this connection's events.
        auto server = std::make_shared<XServer>();
        if (!server->works())
            return {};
        auto active = server->atom("_NET_ACTIVE_WINDOW");
        std::uint32_t wanted = XCB_EVENT_MASK_PROPERTY_CHANGE;
        // Property changes on the root window are not sent unasked, and the active window is
        // announced as such a property.
        server->happened(xcb_change_window_attributes_checked(server->connection(), server->screen().root,
                                                              XCB_CW_EVENT_MASK, &wanted));
        // changed runs on this thread. It must not let go of the Hold itself, as the thread would
        // then have to join itself.
        auto watcher = std::make_shared<std::jthread>([server, active, changed = std::move(changed)] {
            name_thread("pexlo-front");
            while (auto event = server->next_event())
                if (event->response_type == XCB_PROPERTY_NOTIFY &&
                    reinterpret_cast<const xcb_property_notify_event_t&>(*event).atom == active)
                    changed();
        });
        return Hold([server, watcher] {
            // Hanging up comes first: it ends the wait in next_event and with it the loop. The
            // other way round, join could wait forever.
            server->hang_up();
            watcher->join();
        });
    }

    std::uint32_t idle_seconds() override
    {
        // Whole seconds, rounded down: 59,999 ms give 59.
        return server_.ask([](const XServer& server) { return server.idle_millis() / 1000; });
    }

    std::size_t windows_of(std::span<const ProcessId> processes, bool close) override
    {
        return server_.ask([&](const XServer& server) {
            std::size_t count = 0;
            for (auto window : server.windows()) {
                auto process = server.process_of(window);
                // A window whose process is unknown is neither counted nor closed, even if it
                // belongs to one of those asked about.
                if (!process || std::ranges::find(processes, *process) == processes.end())
                    continue;
                // Counts the windows found, whether or not they then follow the request to close.
                ++count;
                if (close)
                    server.close(window);
            }
            return count;
        });
    }

    bool full_screen() override
    {
        return server_.ask([](const XServer& server) {
            auto window = server.active_window();
            if (!window)
                return false;
            // The property is a list of atoms, since a window can have several states at once, so
            // full screen is searched for among them.
            auto states = server.property(*window, "_NET_WM_STATE");
            return std::ranges::find(states, server.atom("_NET_WM_STATE_FULLSCREEN")) != states.end();
        });
    }

    bool locked() override
    {
        // A locker that is just covering the screen answers nobody until it has. One that hangs never will.
        constexpr std::chrono::seconds longest_covering(15);
        // Empty means that a locker was silent and none said yes, which the next step treats as a
        // screen that is being covered.
        auto active = a_desktops_locker_is_active();
        auto now = std::chrono::steady_clock::now();
        bool is_covering = silent_since_.with([&](auto& since) {
            // value_or keeps the moment when the silence began, and any answer, even a no, clears
            // it. Silent from second 0 on, the screen counts as locked at second 14 but no longer
            // for that reason at second 15.
            since = active ? std::nullopt : std::optional(since.value_or(now));
            return since && now - *since < longest_covering;
        });
        // xscreensaver is asked last, and just when neither a silent nor an active locker has
        // settled the matter.
        return is_covering || active.value_or(false) || server_.ask(xscreensaver_is_active);
    }

private:
    KeptXServer server_;
    Guarded<std::optional<std::chrono::steady_clock::time_point>> silent_since_; // the desktop's locker
};

}

std::shared_ptr<Desktop> linux_desktop()
{
    return std::make_shared<LinuxDesktop>();
}

}
