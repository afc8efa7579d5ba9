/*
 * Asks the X server and the window manager directly, over Qt's own connection, for what is needed
 * beyond Qt's window flags. On a desktop without X11 the functions do nothing, and
 * compositor_runs() says yes, so callers need not check. What changes a window is flushed at once,
 * as Xlib would otherwise hold it back.
 */
#include "shell/qt/x11.h"

#include <array>
#include <vector>

#include <QGuiApplication>

#include <X11/extensions/shape.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace pexlo {

namespace {

// None when the desktop speaks another protocol.
Display* x11_display()
{
    auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->display() : nullptr;
}

}

bool compositor_runs()
{
    auto* display = x11_display();
    if (!display)
        return true;
    // A compositor owns the selection named after its screen, _NET_WM_CM_S0 for screen 0; no owner
    // means that none runs.
    auto name = "_NET_WM_CM_S" + std::to_string(DefaultScreen(display));
    return XGetSelectionOwner(display, XInternAtom(display, name.c_str(), False)) != None;
}

void cut_window(WId window, const QRegion& region)
{
    auto* display = x11_display();
    if (!display)
        return;
    std::vector<XRectangle> parts;
    for (const auto& part : region)
        parts.push_back({static_cast<short>(part.x()), static_cast<short>(part.y()),
                         static_cast<unsigned short>(part.width()),
                         static_cast<unsigned short>(part.height())});
    // ShapeSet replaces the earlier shape, so cuts do not add up, and no rectangles at all hide
    // the window.
    XShapeCombineRectangles(display, window, ShapeBounding, 0, 0, parts.data(),
                            static_cast<int>(parts.size()), ShapeSet, Unsorted);
    XFlush(display);
}

void activate_for_the_person(WId window)
{
    auto* display = x11_display();
    if (!display)
        return;
    constexpr long from_a_task_bar = 2;
    XEvent request{.xclient = {.type = ClientMessage,
                               .window = window,
                               .message_type = XInternAtom(display, "_NET_ACTIVE_WINDOW", False),
                               .format = 32,
                               .data = {.l = {from_a_task_bar}}}};
    // Sent to the root window, where the window manager listens for such requests.
    XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask | SubstructureNotifyMask,
               &request);
    XFlush(display);
}

void keep_out_of_lists(WId window)
{
    auto* display = x11_display();
    if (!display)
        return;
    // The toolkit adds its own to them.
    std::array states{XInternAtom(display, "_NET_WM_STATE_SKIP_TASKBAR", False),
                      XInternAtom(display, "_KDE_NET_WM_STATE_SKIP_SWITCHER", False)};
    // Writing the property directly works only before the window is mapped. For format 32 Xlib
    // expects C longs, which Atom matches.
    XChangeProperty(display, window, XInternAtom(display, "_NET_WM_STATE", False), XA_ATOM, 32,
                    PropModeReplace, reinterpret_cast<const unsigned char*>(states.data()),
                    static_cast<int>(states.size()));
    XFlush(display);
}

}
