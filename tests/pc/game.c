// Every game of the sample PC: a window in which something moves until it is closed. Its name is the game's name. With
// any argument it fills the screen. Umbra Kart League also talks to Pexlo.
#include <poll.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include "talk.h"

// The 0 lets the server create the atom if nobody has used the name yet.
static xcb_atom_t atom(xcb_connection_t* x, const char* name)
{
    xcb_intern_atom_reply_t* reply = xcb_intern_atom_reply(x, xcb_intern_atom(x, 0, strlen(name), name), NULL);
    return reply ? reply->atom : XCB_ATOM_NONE;
}

int main(int argc, char** argv)
{
    // The folder and the last extension are cut off: "/games/Umbra Kart League.x86" becomes "Umbra
    // Kart League". The cut is made in `argv[0]` itself.
    char* name = strrchr(argv[0], '/') ? strrchr(argv[0], '/') + 1 : argv[0];
    char* end = strrchr(name, '.');
    if (end)
        *end = 0;

    xcb_connection_t* x = xcb_connect(NULL, NULL);
    if (xcb_connection_has_error(x))
        return 1;
    xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(x)).data;
    const int width = 960, height = 540, size = 90;
    // The values must stand in the order of the mask's bits: background first, then events.
    uint32_t look[] = {0x0c0f0d, XCB_EVENT_MASK_STRUCTURE_NOTIFY};
    xcb_window_t window = xcb_generate_id(x);
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, width, height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, XCB_CW_BACK_PIXEL | XCB_CW_EVENT_MASK, look);
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, strlen(name), name);
    // With this protocol announced, the window manager asks by a message instead of cutting the
    // connection.
    xcb_atom_t closing = atom(x, "WM_DELETE_WINDOW");
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, atom(x, "WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1, &closing);
    xcb_atom_t filling = atom(x, "_NET_WM_STATE_FULLSCREEN");
    // Must be set before the window is mapped, which is when the window manager reads it.
    if (argc > 1)
        xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, atom(x, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 1, &filling);
    xcb_map_window(x, window);

    uint32_t color = 0x30;
    for (const char* letter = name; *letter; ++letter) // every game has a colour of its own
        color = color * 31 + (uint8_t)*letter;
    // Sets bit 6 in each channel, so none falls below 64 and the ball stands out from the dark
    // background: 0x000611 becomes 0x404651.
    color = 0x404040 | (color & 0xbfbfbf);
    xcb_gcontext_t pen = xcb_generate_id(x);
    xcb_create_gc(x, pen, window, XCB_GC_FOREGROUND, &color);

    int pexlo = strcmp(name, "Umbra Kart League") == 0 ? connect_to_pexlo("umbrakartleague") : -1;
    // At 40 ms a step a lap takes about 30 seconds. Lap 1 is told at step 0, lap 2 at step 750.
    const int steps_of_a_lap = 750;

    for (int step = 0;; ++step) {
        if (pexlo >= 0 && step % steps_of_a_lap == 0)
            tell_of_lap(pexlo, name, step / steps_of_a_lap + 1);
        xcb_generic_event_t* event;
        while ((event = xcb_poll_for_event(x))) {
            xcb_client_message_event_t* message = (xcb_client_message_event_t*)event;
            // Messages from other clients carry the top bit in `response_type`; without the mask a
            // request to close would not be recognised.
            if ((event->response_type & 0x7f) == XCB_CLIENT_MESSAGE && message->data.data32[0] == closing)
                return 0;
            free(event);
        }
        if (xcb_connection_has_error(x))
            return 0;
        int across = width - size, down = height - size;
        // The remainder less `across`, without its sign, runs to 0 and back, so the ball bounces.
        // With 870 across, step 0 gives 870, step 100 gives 170 and step 125 gives 5. Angles count
        // in 64ths of a degree.
        xcb_arc_t ball = {(int16_t)abs(step * 7 % (2 * across) - across), (int16_t)abs(step * 5 % (2 * down) - down),
                          size, size, 0, 360 * 64};
        // Width and height 0 mean up to the window's edge.
        xcb_clear_area(x, 0, window, 0, 0, 0, 0);
        xcb_poly_fill_arc(x, window, pen, 1, &ball);
        xcb_flush(x);
        // Without descriptors `poll` merely waits.
        poll(NULL, 0, 40);
    }
}
