/*
 * Carries out on the window thread what is asked of a window, from whatever thread the call comes.
 * Commands go through with_frame, which posts them: they may not have happened yet when the method
 * returns, and are dropped if the frame is gone. Questions go through ask_frame, which waits and
 * gives a fallback instead of a missing frame's answer. Events and channel messages go one step
 * further, to the frame's bridge.
 */
#include "shell/qt/qt_window.h"

#include <QApplication>
#include <QCursor>
#include <QScreen>
#include <QTimer>
#include <QWebEnginePage>
#include <QWebEngineView>
#include <QWindow>

#include "shell/qt/page_bridge.h"
#include "shell/qt/qt_text.h"
#include "shell/qt/schemes.h"
#include "shell/qt/window_thread.h"

namespace pexlo {

namespace {

Qt::Edges edges_of(ResizeEdge edge)
{
    switch (edge) {
    case ResizeEdge::North:
        return Qt::TopEdge;
    case ResizeEdge::NorthEast:
        return Qt::TopEdge | Qt::RightEdge;
    case ResizeEdge::East:
        return Qt::RightEdge;
    case ResizeEdge::SouthEast:
        return Qt::BottomEdge | Qt::RightEdge;
    case ResizeEdge::South:
        return Qt::BottomEdge;
    case ResizeEdge::SouthWest:
        return Qt::BottomEdge | Qt::LeftEdge;
    case ResizeEdge::West:
        return Qt::LeftEdge;
    case ResizeEdge::NorthWest:
        return Qt::TopEdge | Qt::LeftEdge;
    }
    // For a value that no case names: no edge at all.
    return {};
}

QSize qt_size(Size size)
{
    // Rounds to the nearest whole pixel: 800.6 by 600.2 becomes 801 by 600.
    return QSizeF(size.width, size.height).toSize();
}

// A window that no window manager knows has to move itself, until the button is let go.
void follow_pointer(QWidget& window)
{
    // `hold` is where the pointer grabbed the window: pointer at 500,300 and window at 400,250
    // give 100,50, so a pointer at 520,310 puts the window at 420,260. The timer is the window's
    // child and ends with it; on release it goes by deleteLater, as it is still inside its own
    // signal.
    auto* following = new QTimer(&window);
    QObject::connect(following, &QTimer::timeout, &window,
                     [&window, following, hold = QCursor::pos() - window.pos()] {
                         if (QApplication::mouseButtons().testFlag(Qt::LeftButton))
                             window.move(QCursor::pos() - hold);
                         else
                             following->deleteLater();
                     });
    // Every 8 ms, about 125 steps a second.
    following->start(8);
}

Rect rect_of(const QRect& area)
{
    return {double(area.x()), double(area.y()), double(area.width()), double(area.height())};
}

}

template <class Change>
void QtWindow::with_frame(Change change) const
{
    // `self` keeps this object alive until the work runs, which needs a window held by a
    // shared_ptr. The frame is tested only then, since it can go between the posting and the
    // running.
    post_to_window_thread([self = shared_from_this(), change = std::move(change)]() mutable {
        if (self->frame)
            change(*self->frame);
    });
}

template <class Question, class Otherwise>
auto QtWindow::ask_frame(Question question, Otherwise otherwise) const
{
    // The type of `otherwise` is also the type of the answer. The references hold because the
    // caller waits here.
    return ask_window_thread([&]() -> Otherwise { return frame ? question(*frame) : otherwise; });
}

void QtWindow::close()
{
    with_frame([](WindowFrame& frame) { frame.close(); });
}

void QtWindow::destroy()
{
    with_frame([](WindowFrame& frame) { frame.destroy_now(); });
}

void QtWindow::show()
{
    with_frame([](WindowFrame& frame) { frame.show(); });
}

void QtWindow::hide()
{
    with_frame([](WindowFrame& frame) { frame.hide(); });
}

void QtWindow::minimize()
{
    with_frame([](WindowFrame& frame) { frame.showMinimized(); });
}

void QtWindow::restore()
{
    with_frame([](WindowFrame& frame) {
        // The frame itself may have forgotten meanwhile that it was maximized. Before it is first shown there
        // may be no native window.
        auto* native = frame.windowHandle();
        auto state = native ? native->windowStates() : frame.windowState();
        // Only the one flag is taken away: minimized and maximized together become maximized, not
        // normal.
        frame.setWindowState(state & ~Qt::WindowMinimized);
    });
}

void QtWindow::set_maximized(bool on)
{
    with_frame([on](WindowFrame& frame) {
        // The other flags stay, so a window in full screen remains so and is maximized once it
        // leaves it.
        auto state = frame.windowState();
        frame.setWindowState(state.setFlag(Qt::WindowMaximized, on));
    });
}

void QtWindow::set_full_screen(bool on)
{
    with_frame([on](WindowFrame& frame) {
        auto state = frame.windowState();
        frame.setWindowState(state.setFlag(Qt::WindowFullScreen, on));
    });
}

void QtWindow::focus()
{
    with_frame([](WindowFrame& frame) { frame.bring_to_front(); });
}

void QtWindow::move(Point position)
{
    with_frame([position](WindowFrame& frame) { frame.move(QPointF(position.x, position.y).toPoint()); });
}

void QtWindow::resize(Size size)
{
    with_frame([size](WindowFrame& frame) {
        // A window that the user may not resize is held at its size.
        if (frame.minimumSize() == frame.maximumSize())
            frame.setFixedSize(qt_size(size));
        else
            frame.resize(qt_size(size));
    });
}

void QtWindow::set_click_through(bool on)
{
    with_frame([on](WindowFrame& frame) {
        frame.winId(); // makes the native window, which carries the flag
        frame.windowHandle()->setFlag(Qt::WindowTransparentForInput, on);
    });
}

void QtWindow::ask_for_attention()
{
    with_frame([](WindowFrame& frame) { QApplication::alert(&frame); });
}

void QtWindow::start_dragging()
{
    with_frame([](WindowFrame& frame) {
        if (frame.windowFlags().testFlag(Qt::X11BypassWindowManagerHint))
            follow_pointer(frame);
        // After a short press the window would hang on the pointer until the next one.
        else if (frame.windowHandle() && QApplication::mouseButtons().testFlag(Qt::LeftButton))
            frame.windowHandle()->startSystemMove();
    });
}

void QtWindow::start_resizing(ResizeEdge edge)
{
    with_frame([edge](WindowFrame& frame) {
        // Without a native window there is nothing the system could resize, and the call does
        // nothing.
        if (frame.windowHandle())
            frame.windowHandle()->startSystemResize(edges_of(edge));
    });
}

void QtWindow::show_without_focus(std::optional<Rect> place)
{
    with_frame([place](WindowFrame& frame) {
        // Has to be set before show(). It is not taken back, so a later plain show() does not
        // activate the window either.
        frame.setAttribute(Qt::WA_ShowWithoutActivating);
        if (place)
            frame.setGeometry(QRectF(place->x, place->y, place->width, place->height).toRect());
        frame.show();
        frame.raise();
    });
}

void QtWindow::keep_on_top()
{
    // Raises the window once and sets no lasting flag; if another window comes above it, this has
    // to be called again.
    with_frame([](WindowFrame& frame) { frame.raise(); });
}

bool QtWindow::visible() const
{
    return ask_frame([](WindowFrame& frame) { return frame.isVisible(); }, false);
}

bool QtWindow::minimized() const
{
    return ask_frame([](WindowFrame& frame) { return frame.isMinimized(); }, false);
}

bool QtWindow::maximized() const
{
    return ask_frame([](WindowFrame& frame) { return frame.isMaximized(); }, false);
}

bool QtWindow::full_screen() const
{
    return ask_frame([](WindowFrame& frame) { return frame.isFullScreen(); }, false);
}

bool QtWindow::focused() const
{
    return ask_frame([](WindowFrame& frame) { return frame.isActiveWindow(); }, false);
}

Rect QtWindow::place() const
{
    // geometry() leaves out a system frame around the window, whereas the position given to move()
    // counts it in.
    return ask_frame([](WindowFrame& frame) { return rect_of(frame.geometry()); }, Rect());
}

void QtWindow::set_zoom(double factor)
{
    with_frame([factor](WindowFrame& frame) { frame.view->setZoomFactor(factor); });
}

void QtWindow::set_page_active(bool on)
{
    // Changes the state of the page alone; the window stays shown or hidden as it was.
    with_frame([on](WindowFrame& frame) { frame.view->page()->setVisible(on); });
}

void QtWindow::set_listening(std::string event, bool on)
{
    // A frame can be without a bridge; the wish is then dropped, not kept for later.
    with_frame([event = std::move(event), on](WindowFrame& frame) {
        if (frame.bridge)
            frame.bridge->set_listening(event, on);
    });
}

void QtWindow::emit_json(std::string_view event, std::string_view payload)
{
    // Copied, because the caller's views may be gone when the work runs.
    with_frame([event = std::string(event), payload = std::string(payload)](WindowFrame& frame) {
        if (frame.bridge)
            frame.bridge->emit_event(event, payload);
    });
}

void QtWindow::open_channel(int id, std::weak_ptr<Channel> channel)
{
    with_frame([id, channel = std::move(channel)](WindowFrame& frame) {
        if (frame.bridge)
            frame.bridge->open_channel(id, channel);
    });
}

void QtWindow::send(int channel, QString message, bool bytes)
{
    // No check of the channel's id is made here: it travels with the signal, as does the flag that
    // marks the message as Base64.
    with_frame([channel, message = std::move(message), bytes](WindowFrame& frame) {
        if (frame.bridge)
            Q_EMIT frame.bridge->message(channel, message, bytes);
    });
}

Monitor monitor_of(const QScreen* screen)
{
    // In order: the whole screen, the part that panels leave free, the pixels per logical pixel,
    // and whether it is the primary screen.
    return {rect_of(screen->geometry()), rect_of(screen->availableGeometry()), screen->devicePixelRatio(),
            screen == QGuiApplication::primaryScreen()};
}

}
