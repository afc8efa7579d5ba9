// Things to record, from which a clip tells when each of its parts happened.
//
//     stage clock              the PC's milliseconds as 32 black and white bars in the top left corner, 8 by 16 each, and
//                              as much green (40, 180, 60) below them
//     stage scenery            the same in front of a pattern that fills the screen and moves
//     stage beep HERTZ PHASE   a beep of 200 ms, heard whenever the milliseconds are PHASE past a multiple of 2000

#include <math.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include <pulse/simple.h>
#include <xcb/xcb.h>

static int64_t microseconds(void)
{
    struct timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return now.tv_sec * 1000000LL + now.tv_nsec / 1000;
}

static void draw_scenery(xcb_connection_t* x, xcb_screen_t* screen, uint32_t window, uint32_t pen, uint32_t now)
{
    srand(1);
    for (int i = 0; i < 600; ++i) {
        uint32_t colour = rand(), speed = 2 + rand() % 8;
        xcb_rectangle_t block = {(rand() + now / speed) % screen->width_in_pixels,
                                 16 + rand() % screen->height_in_pixels, 8 + rand() % 120, 8 + rand() % 120};
        xcb_change_gc(x, pen, XCB_GC_FOREGROUND, &colour);
        xcb_poly_fill_rectangle(x, window, pen, 1, &block);
    }
}

static int show_clock(int with_scenery)
{
    xcb_connection_t* x = xcb_connect(NULL, NULL);
    if (xcb_connection_has_error(x))
        return 1;
    xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(x)).data;
    uint32_t window = xcb_generate_id(x), pen = xcb_generate_id(x), unmanaged = 1, top = XCB_STACK_MODE_ABOVE;
    xcb_create_window(x, 0, window, screen->root, 0, 0, with_scenery ? screen->width_in_pixels : 256, with_scenery ? screen->height_in_pixels : 32, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, 0,
                      XCB_CW_OVERRIDE_REDIRECT, &unmanaged);
    xcb_create_gc(x, pen, window, 0, NULL);
    xcb_map_window(x, window);
    static uint32_t pixels[32][256];
    for (; !xcb_connection_has_error(x); usleep(10000)) {
        uint32_t now = (uint32_t)(microseconds() / 1000);
        for (int i = 0; i < 16 * 256; ++i) {
            pixels[i / 256][i % 256] = now >> (31 - i % 256 / 8) & 1 ? 0xffffff : 0;
            pixels[16 + i / 256][i % 256] = 0x28b43c;
        }
        if (with_scenery)
            draw_scenery(x, screen, window, pen, now);
        xcb_configure_window(x, window, XCB_CONFIG_WINDOW_STACK_MODE, &top);
        xcb_put_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, window, pen, 256, 32, 0, 0, 0, 24, sizeof pixels,
                      (uint8_t*)pixels);
        xcb_flush(x);
    }
    return 0;
}

static int beep(int hertz, int phase)
{
    enum { rate = 48000, chunk = rate / 50 };
    pa_sample_spec format = {PA_SAMPLE_S16NE, rate, 1};
    pa_buffer_attr sizes = {-1, rate / 2, -1, chunk * 2, -1};
    pa_simple* speakers = pa_simple_new(NULL, "stage", PA_STREAM_PLAYBACK, NULL, "beep", &format, NULL, &sizes, NULL);
    int16_t samples[chunk];
    for (int64_t played = 0; speakers; played += chunk) {
        int64_t heard = pa_simple_get_latency(speakers, NULL);
        heard += microseconds();
        for (int i = 0; i < chunk; ++i) {
            int on = (heard / 1000 + i * 1000 / rate - phase) % 2000 < 200;
            samples[i] = on ? 12000 * sin(2 * M_PI * hertz * ((played + i) % rate) / rate) : 0;
        }
        if (pa_simple_write(speakers, samples, sizeof samples, NULL) < 0)
            break;
    }
    return 1;
}

int main(int count, char** words)
{
    if (count == 4 && !strcmp(words[1], "beep"))
        return beep(atoi(words[2]), atoi(words[3]));
    return show_clock(count == 2 && !strcmp(words[1], "scenery"));
}
