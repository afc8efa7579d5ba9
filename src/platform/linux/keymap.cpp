#include "platform/linux/keymap.h"

namespace pexlo {

bool begin_xkb(const XServer& server)
{
    return xkb_x11_setup_xkb_extension(server.connection(), 1, 0, XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS,
                                       nullptr, nullptr, nullptr, nullptr);
}

Counted<xkb_keymap> read_keymap(const XServer& server)
{
    Counted<xkb_context> context(xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES));
    auto* connection = server.connection();
    return Counted<xkb_keymap>(
        context ? xkb_x11_keymap_new_from_device(context.get(), connection,
                                                 xkb_x11_get_core_keyboard_device_id(connection),
                                                 XKB_KEYMAP_COMPILE_NO_FLAGS)
                : nullptr);
}

Owned<xcb_xkb_get_state_reply_t> keyboard_state(const XServer& server)
{
    return server.ask(xcb_xkb_get_state, xcb_xkb_get_state_reply, XCB_XKB_ID_USE_CORE_KBD);
}

}
