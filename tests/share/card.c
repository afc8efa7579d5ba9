// A window whose picture and sound a test knows: card TITLE X Y WIDTH HEIGHT MOTION HERTZ
//
// Four bars of colour, and below them the time in milliseconds as 24 cells of black and white. MOTION is "clock",
// "still", or "busy" for a fine pattern that moves in place of the bars. A child process plays the tone, unless it is 0.
#include <math.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>
#include <xcb/xcb.h>

static xcb_connection_t* x;
static xcb_gcontext_t pen;

static void fill(xcb_drawable_t on, uint32_t colour, int left, int top, int width, int height)
{
    xcb_rectangle_t area = {left, top, width, height};
    xcb_change_gc(x, pen, XCB_GC_FOREGROUND, &colour);
    xcb_poly_fill_rectangle(x, on, pen, 1, &area);
}

static void play(double hertz)
{
    FILE* speakers = popen("exec pacat --raw --format=s16le --rate=48000 --channels=1 --latency-msec=200", "w");
    for (long i = 0;; i++) {
        int16_t sample = 8000 * sin(2 * M_PI * hertz * i / 48000);
        if (fwrite(&sample, 2, 1, speakers) != 1)
            _exit(0);
    }
}

int main(int argc, char** argv)
{
    if (argc != 8)
        return 2;
    if (atof(argv[7]) > 0 && fork() == 0)
        play(atof(argv[7]));
    int width = atoi(argv[4]), height = atoi(argv[5]), bars = height * 7 / 8;
    int still = strcmp(argv[6], "still") == 0, busy = strcmp(argv[6], "busy") == 0;

    x = xcb_connect(NULL, NULL);
    if (xcb_connection_has_error(x))
        return 1;
    xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(x)).data;
    xcb_window_t window = xcb_generate_id(x);
    uint32_t events = XCB_EVENT_MASK_EXPOSURE, quiet = 0, placed[18] = {1}; // the window manager keeps its place
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, screen->root, atoi(argv[2]), atoi(argv[3]), width, height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, XCB_CW_EVENT_MASK, &events);
    xcb_change_property(x, 0, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, strlen(argv[1]), argv[1]);
    xcb_change_property(x, 0, window, XCB_ATOM_WM_NORMAL_HINTS, XCB_ATOM_WM_SIZE_HINTS, 32, 18, placed);
    xcb_map_window(x, window);
    xcb_create_gc(x, pen = xcb_generate_id(x), window, XCB_GC_GRAPHICS_EXPOSURES, &quiet);

    xcb_pixmap_t picture = xcb_generate_id(x), clock = xcb_generate_id(x);
    xcb_create_pixmap(x, screen->root_depth, picture, window, width + 256, bars);
    xcb_create_pixmap(x, screen->root_depth, clock, window, width, height - bars);
    const uint32_t colours[] = {0xc82828, 0x28b43c, 0x3246d2, 0xe6c828};
    for (int i = 0; i < 4; i++)
        fill(picture, colours[i], i * width / 4, 0, width, bars);
    for (int i = 0; busy && i < 6000; i++)
        fill(picture, rand() & 0xffffff, rand() % (width + 256), rand() % bars, 4 + rand() % 60, 4 + rand() % 40);
    xcb_flush(x);

    for (int beat = 0; !xcb_connection_has_error(x); beat++, usleep(7000)) {
        int exposed = 0;
        for (xcb_generic_event_t* event; (event = xcb_poll_for_event(x)); free(event))
            exposed = 1;
        if (exposed || busy)
            xcb_copy_area(x, picture, window, pen, busy ? beat % 256 : 0, 0, 0, 0, width, bars);
        if (exposed || !still) {
            struct timespec now;
            clock_gettime(CLOCK_REALTIME, &now);
            int64_t millis = now.tv_sec * 1000 + now.tv_nsec / 1000000;
            for (int bit = 0; bit < 24; bit++)
                fill(clock, millis >> bit & 1 ? 0xffffff : 0, bit * width / 24, 0, width, height);
            xcb_copy_area(x, clock, window, pen, 0, 0, 0, bars, width, height - bars);
            free(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), NULL)); // never ahead of the server
        }
    }
    return 0;
}
