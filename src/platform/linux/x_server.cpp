/*
 * Answers questions about windows, their programs and the user's idle time by sending a request to
 * the X server and waiting for the reply. A missing reply becomes an empty list, no value or 0, so
 * callers need no error path of their own. The constructor connects, picks the screen and notes
 * which extensions exist; later methods rely on these, so works() has to be true before screen()
 * is used. Window lists and the active window come from property(), which names its property
 * through atom(). That cache is filled by const methods, hence the single asking thread.
 */
#include "platform/linux/x_server.h"

#include <algorithm>

#include <sys/socket.h>
#include <xcb/res.h>
#include <xcb/screensaver.h>

namespace pexlo {

XServer::XServer()
{
    int screen = 0;
    connection_.reset(xcb_connect(nullptr, &screen));
    // Leaves screen_ null and both extension flags false.
    if (!works())
        return;
    auto roots = xcb_setup_roots_iterator(xcb_get_setup(connection()));
    // Roots can only be stepped through one by one. With screen 2 of three roots, rem goes 3, 2, 1
    // and the third is kept; rem > 1 prevents a step past the last.
    for (; screen > 0 && roots.rem > 1; --screen)
        xcb_screen_next(&roots);
    // Points into the setup data that the connection owns, so it is valid just as long as
    // connection_.
    screen_ = roots.data;
    has_clients_ = has(&xcb_res_id);
    has_idle_time_ = has(&xcb_screensaver_id);
}

bool XServer::happened(xcb_void_cookie_t asked) const
{
    // xcb_request_check gives null for success and for a broken connection alike; works() tells
    // the two apart. The cookie must come from a _checked request.
    return !Owned<xcb_generic_error_t>(xcb_request_check(connection(), asked)) && works();
}

Owned<xcb_generic_event_t> XServer::next_event() const
{
    return Owned<xcb_generic_event_t>(xcb_wait_for_event(connection()));
}

void XServer::hang_up() const
{
    // Cuts the socket but keeps the connection object, so a thread blocked in next_event() wakes
    // with null and can still use it. Freeing it is left to the destructor.
    if (works())
        shutdown(xcb_get_file_descriptor(connection()), SHUT_RDWR);
}

xcb_atom_t XServer::atom(std::string_view name) const
{
    if (auto known = atoms_.find(name); known != atoms_.end())
        return known->second;
    // With only_if_exists false the server creates an unknown name, so XCB_ATOM_NONE means a
    // failed request. That result isn't cached, and the next call asks again.
    auto asked = xcb_intern_atom(connection(), false, static_cast<std::uint16_t>(name.size()), name.data());
    Owned<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(connection(), asked, nullptr));
    if (!reply)
        return XCB_ATOM_NONE;
    return atoms_[std::string(name)] = reply->atom;
}

std::vector<std::uint32_t> XServer::property(xcb_window_t window, std::string_view name,
                                             std::uint32_t most) const
{
    // The length is counted in 32-bit units: 4096 allows 16384 bytes, and a longer property is cut
    // there.
    auto asked =
        xcb_get_property(connection(), false, window, atom(name), XCB_GET_PROPERTY_TYPE_ANY, 0, most);
    Owned<xcb_get_property_reply_t> reply(xcb_get_property_reply(connection(), asked, nullptr));
    // An absent property has format 0 and a text has 8; neither may be read as 32-bit values.
    if (!reply || reply->format != 32)
        return {};
    const auto* values = static_cast<const std::uint32_t*>(xcb_get_property_value(reply.get()));
    std::vector<std::uint32_t> list(reply->value_len);
    std::ranges::copy_n(values, reply->value_len, list.begin());
    return list;
}

std::optional<ProcessId> XServer::process_of(xcb_window_t window) const
{
    // The server knows who is connected; the window's own property is only what its program says, which
    // may sit in a container that counts processes anew.
    if (has_clients_) {
        // Any window number identifies the client that created it; the mask limits the answer to
        // process ids.
        xcb_res_client_id_spec_t wanted = {window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
        auto asked = xcb_res_query_client_ids(connection(), 1, &wanted);
        Owned<xcb_res_query_client_ids_reply_t> reply(
            xcb_res_query_client_ids_reply(connection(), asked, nullptr));
        // An entry without a value or with process 0 is passed over, and the window's own property
        // is asked instead.
        if (reply)
            for (auto id = xcb_res_query_client_ids_ids_iterator(reply.get()); id.rem > 0;
                 xcb_res_client_id_value_next(&id))
                if (id.data->spec.mask == XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID &&
                    xcb_res_client_id_value_value_length(id.data) > 0 &&
                    *xcb_res_client_id_value_value(id.data) != 0)
                    return *xcb_res_client_id_value_value(id.data);
    }
    auto said = property(window, "_NET_WM_PID");
    return said.empty() || said[0] == 0 ? std::nullopt : std::optional(said[0]);
}

std::vector<xcb_window_t> XServer::windows() const
{
    if (auto managed = property(screen().root, "_NET_CLIENT_LIST"); !managed.empty())
        return managed;
    auto asked = xcb_query_tree(connection(), screen().root);
    Owned<xcb_query_tree_reply_t> reply(xcb_query_tree_reply(connection(), asked, nullptr));
    if (!reply)
        return {};
    std::vector<xcb_window_t> windows;
    const auto* children = xcb_query_tree_children(reply.get());
    // Costs one round trip for each child, as is_shown() fetches its attributes.
    for (int i = 0; i < xcb_query_tree_children_length(reply.get()); ++i)
        if (is_shown(children[i]))
            windows.push_back(children[i]);
    return windows;
}

std::optional<xcb_window_t> XServer::active_window() const
{
    // Some window managers go on naming the last window after it is gone, and its number soon belongs to
    // another program.
    if (auto active = property(screen().root, "_NET_ACTIVE_WINDOW");
        !active.empty() && active[0] && attributes(active[0]))
        return active[0];
    // A game may keep its window from the window manager, and take the keyboard itself.
    Owned<xcb_get_input_focus_reply_t> focus(
        xcb_get_input_focus_reply(connection(), xcb_get_input_focus(connection()), nullptr));
    // The values 0 and 1 stand for no focus and for focus following the pointer, not for windows.
    if (!focus || focus->focus <= XCB_INPUT_FOCUS_POINTER_ROOT || focus->focus == screen().root ||
        is_window_managers(focus->focus))
        return std::nullopt;
    return focus->focus;
}

// Where no window shall have the keyboard, one that nobody sees gets it.
bool XServer::is_window_managers(xcb_window_t window) const
{
    auto own = property(screen().root, "_NET_SUPPORTING_WM_CHECK");
    // The bits outside the mask name the client. With mask 0x1fffff, 0x400003 and 0x400017 both
    // leave 0x400000 and belong to one program, while 0x600001 leaves 0x600000.
    auto number_in_client = xcb_get_setup(connection())->resource_id_mask;
    return !own.empty() && (own[0] & ~number_in_client) == (window & ~number_in_client);
}

std::uint32_t XServer::idle_millis() const
{
    // Sending a request of an extension that the server lacks would make xcb shut down the whole
    // connection.
    if (!has_idle_time_)
        return 0;
    auto asked = xcb_screensaver_query_info(connection(), screen().root);
    Owned<xcb_screensaver_query_info_reply_t> reply(
        xcb_screensaver_query_info_reply(connection(), asked, nullptr));
    return reply ? reply->ms_since_user_input : 0;
}

void XServer::close(xcb_window_t window) const
{
    auto protocols = atom("WM_PROTOCOLS"), closing = atom("WM_DELETE_WINDOW");
    auto known = property(window, "WM_PROTOCOLS");
    if (std::ranges::find(known, closing) == known.end()) {
        // Ends the whole client, with its other windows too.
        xcb_kill_client(connection(), window);
    } else {
        xcb_client_message_event_t message = {};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window;
        message.type = protocols;
        message.data.data32[0] = closing;
        message.data.data32[1] = XCB_CURRENT_TIME;
        // With an empty event mask the message goes to the client that created the window.
        xcb_send_event(connection(), false, window, XCB_EVENT_MASK_NO_EVENT,
                       reinterpret_cast<const char*>(&message));
    }
    // No reply is awaited here, so without the flush the request could stay in the buffer.
    xcb_flush(connection());
}

Owned<xcb_get_window_attributes_reply_t> XServer::attributes(xcb_window_t window) const
{
    auto asked = xcb_get_window_attributes(connection(), window);
    return Owned<xcb_get_window_attributes_reply_t>(
        xcb_get_window_attributes_reply(connection(), asked, nullptr));
}

bool XServer::is_shown(xcb_window_t window) const
{
    auto facts = attributes(window);
    // Menus and tooltips typically set override_redirect. Viewable means that the ancestors are
    // mapped too, and an input-only window has no pixels.
    return facts && !facts->override_redirect && facts->map_state == XCB_MAP_STATE_VIEWABLE &&
           facts->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT;
}

bool XServer::has(xcb_extension_t* extension) const
{
    // xcb keeps this answer itself, so it must not be freed.
    const auto* known = xcb_get_extension_data(connection(), extension);
    return known && known->present;
}

// Where a compositor is started from a console, the type stays "tty". In an X session the other variable may
// be left over.
bool is_wayland_session()
{
    const char* type = std::getenv("XDG_SESSION_TYPE");
    std::string_view kind = type ? type : "";
    // "tty" with WAYLAND_DISPLAY set gives true, "x11" with it gives false; an unset type is
    // decided by the variable as well.
    return kind == "wayland" || (kind != "x11" && std::getenv("WAYLAND_DISPLAY"));
}

}
