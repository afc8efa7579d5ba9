#include "shell/qt/qt_window.h"

#include <QApplication>
#include <QCloseEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QVBoxLayout>
#include <QWebChannel>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineView>
#include <QWindow>

#include "shell/qt/page_bridge.h"
#include "shell/qt/schemes.h"
#include "shell/qt/window_thread.h"

namespace pexlo {

namespace {

QString qt_text(std::string_view text)
{
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

bool is_own_page(const QUrl& url)
{
    return url.scheme() == page_scheme && url.host() == "pexlo";
}

std::optional<PagePermission> permission_of(QWebEnginePage::Feature feature)
{
    switch (feature) {
    case QWebEnginePage::MediaAudioCapture:
        return PagePermission::Microphone;
    case QWebEnginePage::MediaVideoCapture:
    case QWebEnginePage::MediaAudioVideoCapture:
        return PagePermission::Camera;
    case QWebEnginePage::Notifications:
        return PagePermission::Notifications;
    default:
        return std::nullopt;
    }
}

// Keeps a page where it belongs: links that leave the program open in the user's browser.
class Page final : public QWebEnginePage {
public:
    Page(const WindowContext& context, const WindowOptions& options, QObject* parent)
        : QWebEnginePage(context.profile, parent), context_(context), label_(options.label), may_navigate_(options.may_navigate)
    {
        connect(this, &QWebEnginePage::featurePermissionRequested, this, [this](const QUrl& origin, Feature feature) {
            auto permission = permission_of(feature);
            bool granted = permission && is_own_page(origin) && context_.may_use && context_.may_use(label_, *permission);
            setFeaturePermission(origin, feature, granted ? PermissionGrantedByUser : PermissionDeniedByUser);
        });
    }

protected:
    bool acceptNavigationRequest(const QUrl& url, NavigationType, bool main_frame) override
    {
        if (may_navigate_)
            return may_navigate_(url.toString().toStdString());
        if (!main_frame || is_own_page(url))
            return true;
        open_outside(url);
        return false;
    }
    QWebEnginePage* createWindow(WebWindowType) override
    {
        // The engine tells the address only through a page: this one lives for that single question.
        auto* passing = new Passing(*this);
        return passing;
    }

private:
    class Passing final : public QWebEnginePage {
    public:
        explicit Passing(Page& opener) : QWebEnginePage(opener.profile(), &opener), opener_(opener) {}

    protected:
        bool acceptNavigationRequest(const QUrl& url, NavigationType, bool) override
        {
            opener_.open_outside(url);
            deleteLater();
            return false;
        }

    private:
        Page& opener_;
    };

    void open_outside(const QUrl& url)
    {
        if (context_.open_outside)
            context_.open_outside(url.toEncoded().toStdString());
    }

    const WindowContext& context_;
    std::string label_;
    std::function<bool(std::string_view)> may_navigate_;
};

Qt::WindowFlags window_flags(const WindowOptions& options)
{
    Qt::WindowFlags flags = options.in_taskbar ? Qt::Window : Qt::Tool;
    flags.setFlag(Qt::FramelessWindowHint, !options.frame);
    flags.setFlag(Qt::NoDropShadowWindowHint, !options.shadow);
    flags.setFlag(Qt::WindowStaysOnTopHint, options.on_top);
    if (!options.focusable) {
        flags |= Qt::WindowDoesNotAcceptFocus;
        // Window managers put even topmost windows below a full-screen game, unless they do not manage them.
        flags.setFlag(Qt::X11BypassWindowManagerHint, options.on_top);
    }
    return flags;
}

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
    return {};
}

QSize qt_size(Size size)
{
    return QSizeF(size.width, size.height).toSize();
}

Rect rect_of(const QRect& area)
{
    return {double(area.x()), double(area.y()), double(area.width()), double(area.height())};
}

}

WindowFrame::WindowFrame(const WindowContext& context, WindowOptions options, std::shared_ptr<QtWindow> window)
    : QWidget(nullptr, window_flags(options)), context_(context), options_(std::move(options)), window_(window)
{
    setWindowTitle(qt_text(options_.title));
    setAttribute(Qt::WA_ShowWithoutActivating, !options_.focused || !options_.focusable);
    setAttribute(Qt::WA_TranslucentBackground, options_.transparent);
    if (options_.smallest_size)
        setMinimumSize(qt_size(*options_.smallest_size));
    QWidget::resize(qt_size(options_.size));
    if (!options_.resizable)
        setFixedSize(qt_size(options_.size));

    view = new QWebEngineView(this);
    auto* page = new Page(context_, options_, view);
    view->setPage(page);
    QColor background = options_.transparent ? QColor(Qt::transparent) : QColor(qt_text(options_.background));
    if (background.isValid()) {
        page->setBackgroundColor(background);
        if (!options_.transparent)
            setPalette(QPalette(background));
    }
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(view);

    connect(page, &QWebEnginePage::loadFinished, this, [this] {
        if (options_.on_loaded)
            options_.on_loaded();
    });
    if (options_.outside_address.empty()) {
        bridge = std::make_unique<PageBridge>([this](int id, std::string command, std::string arguments, bool bytes) {
            answer_call(id, std::move(command), std::move(arguments), bytes);
        });
        auto* channel = new QWebChannel(page);
        channel->registerObject("native", bridge.get());
        page->setWebChannel(channel);
        page->scripts().insert(PageBridge::script(options_.label, options_.first_script));
        page->load(QUrl(QString(page_origin) + "/" + qt_text(options_.page)));
    } else {
        page->load(QUrl(qt_text(options_.outside_address)));
    }
}

WindowFrame::~WindowFrame()
{
    // The page goes before the bridge that it talks to.
    delete view;
}

void WindowFrame::destroy_now()
{
    hide();
    deleteLater();
    if (auto window = window_.lock())
        window->frame = nullptr;
    report(WindowEvent::Kind::Destroyed);
}

void WindowFrame::report(WindowEvent::Kind kind)
{
    WindowEvent event{kind, options_.label, {}, {}};
    if (context_.on_event)
        context_.on_event(event);
}

void WindowFrame::closeEvent(QCloseEvent* event)
{
    event->ignore();
    WindowEvent asked{WindowEvent::Kind::CloseRequested, options_.label, {}, {}};
    if (context_.on_event)
        context_.on_event(asked);
    if (!asked.prevent_close)
        destroy_now();
}

void WindowFrame::resizeEvent(QResizeEvent*)
{
    report(WindowEvent::Kind::Resized);
}

void WindowFrame::moveEvent(QMoveEvent*)
{
    report(WindowEvent::Kind::Moved);
}

void WindowFrame::changeEvent(QEvent* event)
{
    if (event->type() == QEvent::ActivationChange)
        report(isActiveWindow() ? WindowEvent::Kind::Focused : WindowEvent::Kind::Unfocused);
    else if (event->type() == QEvent::WindowStateChange)
        report(WindowEvent::Kind::Resized);
    QWidget::changeEvent(event);
}

void WindowFrame::answer_call(int id, std::string command, std::string arguments, bool bytes)
{
    auto window = window_.lock();
    if (!window)
        return;
    auto answer = [window, id](bool succeeded) {
        return [window, id, succeeded](std::string json) {
            post_to_window_thread([window, id, succeeded, json = std::move(json)] {
                if (window->frame)
                    window->frame->bridge->answer(id, succeeded, json);
            });
        };
    };
    context_.on_call({std::move(command), std::move(arguments), bytes, window, is_own_page(view->url()), answer(true),
                      answer(false)});
}

template <class Change>
void QtWindow::with_frame(Change change) const
{
    post_to_window_thread([frame = frame, change = std::move(change)]() mutable {
        if (frame)
            change(*frame);
    });
}

template <class Question, class Otherwise>
auto QtWindow::ask_frame(Question question, Otherwise otherwise) const
{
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
    with_frame([](WindowFrame& frame) { frame.setWindowState(frame.windowState() & ~Qt::WindowMinimized); });
}

void QtWindow::set_maximized(bool on)
{
    with_frame([on](WindowFrame& frame) {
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
    with_frame([](WindowFrame& frame) {
        frame.show();
        frame.raise();
        frame.activateWindow();
        frame.view->setFocus();
    });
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

void QtWindow::set_title(std::string title)
{
    with_frame([title = std::move(title)](WindowFrame& frame) { frame.setWindowTitle(qt_text(title)); });
}

void QtWindow::set_on_top(bool on)
{
    with_frame([on](WindowFrame& frame) {
        bool shown = frame.isVisible();
        frame.setWindowFlag(Qt::WindowStaysOnTopHint, on);
        if (shown)
            frame.show(); // changing a flag hides the window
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
        if (frame.windowHandle())
            frame.windowHandle()->startSystemMove();
    });
}

void QtWindow::start_resizing(ResizeEdge edge)
{
    with_frame([edge](WindowFrame& frame) {
        if (frame.windowHandle())
            frame.windowHandle()->startSystemResize(edges_of(edge));
    });
}

void QtWindow::show_without_focus(std::optional<Rect> place)
{
    with_frame([place](WindowFrame& frame) {
        frame.setAttribute(Qt::WA_ShowWithoutActivating);
        if (place)
            frame.setGeometry(QRectF(place->x, place->y, place->width, place->height).toRect());
        frame.show();
        frame.raise();
    });
}

void QtWindow::keep_on_top()
{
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
    return ask_frame([](WindowFrame& frame) { return rect_of(frame.geometry()); }, Rect());
}

double QtWindow::scale() const
{
    return ask_frame([](WindowFrame& frame) { return frame.devicePixelRatioF(); }, 1.0);
}

Monitor QtWindow::monitor() const
{
    return ask_frame([](WindowFrame& frame) { return monitor_of(frame.screen()); }, Monitor());
}

void QtWindow::set_zoom(double factor)
{
    with_frame([factor](WindowFrame& frame) { frame.view->setZoomFactor(factor); });
}

void QtWindow::navigate(std::string page)
{
    with_frame([page = std::move(page)](WindowFrame& frame) {
        frame.view->load(QUrl(QString(page_origin) + "/" + qt_text(page)));
    });
}

void QtWindow::set_page_active(bool on)
{
    with_frame([on](WindowFrame& frame) {
        auto* page = frame.view->page();
        page->setVisible(on || frame.isVisible());
        // A page that is shown can only be active.
        if (!page->isVisible())
            page->setLifecycleState(QWebEnginePage::LifecycleState::Frozen);
    });
}

void QtWindow::set_listening(std::string event, bool on)
{
    with_frame([event = std::move(event), on](WindowFrame& frame) {
        if (frame.bridge)
            frame.bridge->set_listening(event, on);
    });
}

void QtWindow::emit(std::string_view event, std::string_view payload)
{
    with_frame([event = std::string(event), payload = std::string(payload)](WindowFrame& frame) {
        if (frame.bridge)
            frame.bridge->emit_event(event, payload);
    });
}

void QtWindow::send(int channel, std::string message, bool bytes)
{
    with_frame([channel, message = std::move(message), bytes](WindowFrame& frame) {
        if (!frame.bridge)
            return;
        if (bytes)
            frame.bridge->send_bytes(channel, message);
        else
            frame.bridge->send_text(channel, message);
    });
}

Monitor monitor_of(const QScreen* screen)
{
    return {rect_of(screen->geometry()), rect_of(screen->availableGeometry()), screen->devicePixelRatio(),
            screen == QGuiApplication::primaryScreen()};
}

}
