// The keys of the X server's keyboard and what they write, in all of its layouts.
#pragma once

#include <memory>

#define explicit explicit_ // the name of a member in this C header
#include <xcb/xkb.h>
#undef explicit
#include <xkbcommon/xkbcommon-x11.h>

#include "platform/linux/x_server.h"

namespace pexlo {

struct ReleaseXkb {
    void operator()(xkb_context* context) const { xkb_context_unref(context); }
    void operator()(xkb_keymap* keymap) const { xkb_keymap_unref(keymap); }
    void operator()(xkb_state* state) const { xkb_state_unref(state); }
};
template <class T>
using Counted = std::unique_ptr<T, ReleaseXkb>;

// Once for a connection, before the others.
bool begin_xkb(const XServer& server);
// Null when it could not be read.
Counted<xkb_keymap> read_keymap(const XServer& server);
// Which modifiers are held, and which layout is in use.
Owned<xcb_xkb_get_state_reply_t> keyboard_state(const XServer& server);

}
