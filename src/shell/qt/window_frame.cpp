/*
 * Builds the native window around a web view and turns Qt's events into the application's window
 * events. The constructor creates the native window and starts loading, but shows nothing;
 * show_in_place() then finds its place and shows it if wanted. A page of the program gets the
 * shared profile and a bridge, whose calls pass through answer_call() and are answered on the
 * window thread; an outside address gets a profile of its own and no bridge. A close request is
 * put to the application first, and destroy_now() clears the QtWindow's frame pointer, which later
 * answers check before they touch the window.
 */
#include "shell/qt/window_frame.h"

#include <QBitmap>
#include <QCloseEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QTimer>
#include <QVBoxLayout>
#include <QWebChannel>
#include <QWebEngineFullScreenRequest>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWindow>

#include "shell/qt/page.h"
#include "shell/qt/page_bridge.h"
#include "shell/qt/page_view.h"
#include "shell/qt/qt_text.h"
#include "shell/qt/qt_window.h"
#include "shell/qt/resize_grips.h"
#include "shell/qt/schemes.h"
#include "shell/qt/window_thread.h"
#include "shell/qt/x11.h"

namespace pexlo {

namespace {

// Window managers put even topmost windows below a full-screen game, unless they do not manage them.
bool is_managed(const WindowOptions& options)
{
    // A window on top that is see-through or takes no focus goes unmanaged; one that is focusable
    // and opaque stays managed, even on top.
    return !options.on_top || (options.focusable && !options.transparent);
}

// KDE hides a tool window that it manages while another program is in front.
bool is_tool(const WindowOptions& options)
{
    // The variable may list several names with colons between them, so it is searched, not
    // compared. A window that is refused here is kept out of the task bar by event() instead.
    return !options.in_taskbar && !(is_managed(options) && qgetenv("XDG_CURRENT_DESKTOP").contains("KDE"));
}

Qt::WindowFlags window_flags(const WindowOptions& options)
{
    Qt::WindowFlags flags = is_tool(options) ? Qt::Tool : Qt::Window;
    flags.setFlag(Qt::FramelessWindowHint, !options.frame);
    flags.setFlag(Qt::NoDropShadowWindowHint, !options.shadow);
    flags.setFlag(Qt::WindowStaysOnTopHint, options.on_top);
    flags.setFlag(Qt::WindowDoesNotAcceptFocus, !options.focusable);
    flags.setFlag(Qt::X11BypassWindowManagerHint, !is_managed(options));
    return flags;
}

// The engine only ever clears what a page leaves free when its first picture was clear already.
constexpr auto clear_from_the_start = R"js(
{
    const clear = new CSSStyleSheet();
    clear.replaceSync("html, body { background: transparent !important }");
    document.adoptedStyleSheets = [clear];
}
)js";

// Tells the page's styles that what is half clear would be mixed with black.
constexpr auto nothing_shines_through = R"js(
document.adoptedStyleSheets[0].insertRule(":root { --see-through: 0 }");
)js";

QSize qt_size(Size size)
{
    return QSizeF(size.width, size.height).toSize();
}

}

// The context is kept by reference and has to outlive the window. The flags are read from options
// before it is moved, since the base class is initialized first.
WindowFrame::WindowFrame(const WindowContext& context, WindowOptions options,
                         std::shared_ptr<QtWindow> window)
    : QWidget(nullptr, window_flags(options))
    , context_(context)
    , options_(std::move(options))
    , window_(window)
{
    setWindowTitle(qt_text(options_.title));
    // Both are needed to take the keyboard on showing: a window that is focused but not focusable
    // still opens without activating.
    setAttribute(Qt::WA_ShowWithoutActivating, !options_.focused || !options_.focusable);
    setAttribute(Qt::WA_TranslucentBackground, options_.transparent);
    if (options_.smallest_size)
        setMinimumSize(qt_size(*options_.smallest_size));
    QWidget::resize(qt_size(options_.size));
    // Sets the smallest and the largest size alike, and so overrides smallest_size.
    if (!options_.resizable)
        setFixedSize(qt_size(options_.size));

    view =
        new PageView(this, [this](WindowEvent::Kind kind, std::vector<std::string> paths, QPoint position) {
            WindowEvent event{
                kind, options_.label, std::move(paths), {double(position.x()), double(position.y())}};
            context_.on_event(event);
        });
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(view);
    // Without a frame there are no borders to pull, so the grips stand in for them.
    if (!options_.frame && options_.resizable)
        grips_ = new ResizeGrips(*this);

    // Makes the native window now, because the event filter and winId() need it before anything is
    // shown. The flags and the translucency have to be set by then.
    create();
    windowHandle()->installEventFilter(this);
    cuts_clear_areas_ = options_.transparent && !compositor_runs();
    // An empty region leaves nothing of the window visible, so no black area shows before the
    // first picture has been cut out.
    if (cuts_clear_areas_)
        cut_window(winId(), {});

    if (options_.outside_address.empty())
        load_page();
    else
        load_outside_address();
}

// C++ destroys the members before QWidget deletes its children. Left to QWidget, the view would
// outlive bridge and own_profile_.
WindowFrame::~WindowFrame()
{
    // The page goes before the bridge that it talks to and the profile that holds its storage.
    delete view;
}

void WindowFrame::load_page()
{
    auto* page = new Page(context_, options_.may_navigate, context_.profile, view);
    view->setPage(page);
    // A text that names no colour gives an invalid QColor; page and window then keep their default
    // background.
    QColor background = options_.transparent ? QColor(Qt::transparent) : QColor(qt_text(options_.background));
    if (background.isValid()) {
        page->setBackgroundColor(background);
        if (!options_.transparent)
            setPalette(QPalette(background));
    }
    // Drawing an empty page would keep this thread from handing it its files: until they are there, the
    // window shows its plain background.
    if (options_.shows_loading) {
        view->setFocus();
    } else {
        view->hide();
        view->resize(size()); // the layout passes it by, and its first picture would be a scrap
    }
    // This signal also comes after a failed load, so a hidden view is shown even then. It comes
    // once for each load: on_loaded runs again after a reload.
    connect(page, &QWebEnginePage::loadFinished, this, [this] {
        show_page();
        if (options_.on_loaded)
            options_.on_loaded();
    });
    // A page whose process died is loaded again after a second, so one that dies at once does not
    // restart without pause. The timer belongs to the view and lapses with it.
    connect(page, &QWebEnginePage::renderProcessTerminated, this,
            [this](QWebEnginePage::RenderProcessTerminationStatus status) {
                if (status != QWebEnginePage::NormalTerminationStatus)
                    QTimer::singleShot(1000, view, &QWebEngineView::reload);
            });
    connect(page, &QWebEnginePage::fullScreenRequested, this, [this](QWebEngineFullScreenRequest request) {
        request.accept();
        // Only the full-screen flag changes, so a maximized window is maximized again afterwards.
        setWindowState(windowState().setFlag(Qt::WindowFullScreen, request.toggleOn()));
    });
    bridge =
        std::make_unique<PageBridge>([this](int id, std::string command, std::string arguments, bool bytes) {
            answer_call(id, std::move(command), std::move(arguments), bytes);
            // Its scripts run. "Loaded" would also wait for every picture that they fetch from the service.
            show_page();
        });
    auto* channel = new QWebChannel(page);
    channel->registerObject("native", bridge.get());
    page->setWebChannel(channel);
    // The order matters: nothing_shines_through adds its rule to sheet 0, which
    // clear_from_the_start creates. That sheet is always there, as cuts_clear_areas_ is set for
    // transparent windows only. Scripts and channel have to be in place before load().
    page->scripts().insert(PageBridge::script(options_.label, context_.page_facts,
                                              std::string(options_.transparent ? clear_from_the_start : "") +
                                                  (cuts_clear_areas_ ? nothing_shines_through : "") +
                                                  options_.first_script));
    page->load(QUrl(QString(page_origin) + "/" + qt_text(options_.page)));
}

// Called for each call of the page and each finished load; only the first that finds the view
// hidden has an effect. isVisible() would be false as long as the window itself is not shown, and
// the focus would be set over and over.
void WindowFrame::show_page()
{
    if (!view->isHidden())
        return;
    view->show();
    view->setFocus();
}

void WindowFrame::load_outside_address()
{
    if (options_.data_folder.empty()) {
        // A profile without a name keeps everything in memory.
        own_profile_ = std::make_unique<QWebEngineProfile>();
    } else {
        own_profile_ = std::make_unique<QWebEngineProfile>(qt_text(options_.label));
        own_profile_->setPersistentStoragePath(qt_text(options_.data_folder));
        own_profile_->setCachePath(qt_text(options_.data_folder) + "/cache");
    }
    if (!options_.user_agent.empty())
        own_profile_->setHttpUserAgent(qt_text(options_.user_agent));
    auto* page = new Page(context_, options_.may_navigate, own_profile_.get(), view);
    view->setPage(page);
    if (!options_.first_script.empty()) {
        QWebEngineScript script;
        script.setSourceCode(qt_text(options_.first_script));
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        // In the main world the script shares its variables with the page's own scripts.
        script.setWorldId(QWebEngineScript::MainWorld);
        page->scripts().insert(script);
    }
    connect(page, &QWebEnginePage::loadFinished, this, [this] {
        if (options_.on_loaded)
            options_.on_loaded();
    });
    page->load(QUrl(qt_text(options_.outside_address)));
}

void WindowFrame::show_in_place()
{
    // The window was made at the desktop's upper left corner, where another monitor may stand than its own.
    auto* monitor =
        options_.position
            ? QGuiApplication::screenAt(QPointF(options_.position->x, options_.position->y).toPoint())
            : QGuiApplication::primaryScreen();
    // A position outside every monitor gives no screen, and the window's current one is used. The
    // available area leaves out panels and docks.
    auto free = (monitor ? monitor : screen())->availableGeometry();
    if (options_.resizable) {
        // The smallest size shrinks first, since resize() cannot go below it: 1200x800 becomes
        // 1000x700 where only that much is free.
        setMinimumSize(minimumSize().boundedTo(free.size()));
        QWidget::resize(size().boundedTo(free.size())); // its title bar has to be within reach
    }
    // With 1920x1040 free from 0,0 and a window of 800x600, the centres are 959,519 and 399,299,
    // which gives 560,220.
    auto place = free.center() - rect().center();
    if (options_.position)
        place = QPointF(options_.position->x, options_.position->y).toPoint();
    // Keeps the upper left corner on the monitor. A fixed 1200x800 window on a free 1000x700 at
    // 0,0 would be centred at -100,-50 and is put at 0,0.
    move(std::max(place.x(), free.left()), std::max(place.y(), free.top()));
    // Comes after the move, so that the window has its normal size and place to return to.
    if (options_.maximized)
        setWindowState(Qt::WindowMaximized);
    if (!options_.visible)
        return;
    if (options_.focused && options_.focusable)
        bring_to_front(); // only what a person asks for is opened so
    else
        show();
}

void WindowFrame::bring_to_front()
{
    show();
    raise();
    activateWindow();
    view->setFocus();
    // A window that is not on the screen yet cannot be activated by request; eventFilter() sends
    // the request at its first exposure.
    wanted_in_front_ = !windowHandle()->isExposed();
    if (!wanted_in_front_)
        activate_for_the_person(winId());
}

// A second call finds the frame pointer cleared and does nothing. The object is deleted later, as
// closeEvent() may still be running on it. The event goes out last, when the QtWindow already
// counts as gone, and the local pointer keeps that one alive until then.
void WindowFrame::destroy_now()
{
    auto window = window_.lock();
    if (!window || !window->frame)
        return;
    hide();
    deleteLater();
    window->frame = nullptr;
    report(WindowEvent::Kind::Destroyed);
}

void WindowFrame::report(WindowEvent::Kind kind)
{
    WindowEvent event{kind, options_.label, {}, {}};
    context_.on_event(event);
}

bool WindowFrame::event(QEvent* event)
{
    // It comes just before the window is on the screen.
    if (event->type() == QEvent::Show && !options_.in_taskbar && !is_tool(options_))
        keep_out_of_lists(winId());
    // Something was drawn.
    if (event->type() == QEvent::UpdateRequest && cuts_clear_areas_ && !std::exchange(cutting_, true))
        QTimer::singleShot(50, this, [this] {
            // Updates within the 50 ms share one cut. The flag falls before the cut, so whatever
            // is drawn from then on asks for a new one.
            cutting_ = false;
            cut_clear_areas();
        });
    return QWidget::event(event);
}

// Watches the native window, not this widget, and returns false throughout, so no event is
// withheld. The wish to be in front is used up only by an event that finds the window exposed.
bool WindowFrame::eventFilter(QObject*, QEvent* event)
{
    // No window manager gives the keyboard to a window that it does not manage.
    bool unmanaged = options_.focusable && windowFlags().testFlag(Qt::X11BypassWindowManagerHint);
    if (event->type() == QEvent::MouseButtonPress && unmanaged && !isActiveWindow())
        activateWindow();
    if (event->type() == QEvent::Expose && windowHandle()->isExposed() &&
        std::exchange(wanted_in_front_, false))
        activate_for_the_person(winId());
    return false;
}

void WindowFrame::cut_clear_areas()
{
    // cut_window() counts in screen pixels: a window of 400x300 at a scale of 1.5 is drawn at
    // 600x450. Setting the same ratio on the pixmap makes render() fill it.
    QPixmap drawn(size() * devicePixelRatioF());
    drawn.setDevicePixelRatio(devicePixelRatioF());
    drawn.fill(Qt::transparent);
    // Draws the children without the window's own background, which would otherwise cover the
    // clear areas.
    render(&drawn, {}, {}, QWidget::DrawChildren);
    cut_window(winId(), drawn.mask());
}

void WindowFrame::closeEvent(QCloseEvent* event)
{
    // Refused in every case, so Qt never closes the window itself; destroy_now() does it once the
    // handler has let it pass.
    event->ignore();
    if (auto window = window_.lock(); !window || !window->frame)
        return; // asked twice
    WindowEvent asked{WindowEvent::Kind::CloseRequested, options_.label, {}, {}};
    context_.on_event(asked);
    if (!asked.prevent_close)
        destroy_now();
}

void WindowFrame::resizeEvent(QResizeEvent*)
{
    if (grips_)
        grips_->place();
    report(WindowEvent::Kind::Resized);
}

void WindowFrame::changeEvent(QEvent* event)
{
    QWidget::changeEvent(event);
    if (event->type() == QEvent::ActivationChange) {
        report(isActiveWindow() ? WindowEvent::Kind::Focused : WindowEvent::Kind::Unfocused);
    } else if (event->type() == QEvent::WindowStateChange) {
        if (grips_)
            grips_->place();
        // Maximizing, minimizing and full screen have no event kind of their own and are reported
        // as a change of size.
        report(WindowEvent::Kind::Resized);
    }
}

// Hands a page's call to the application with two ways to answer, of which answer(true) resolves
// and answer(false) rejects. Both hold the QtWindow, so it lives until they are dropped; the frame
// may go earlier, which is checked on the window thread when the answer arrives. The bridge needs
// no check, since calls come only from windows that have one.
void WindowFrame::answer_call(int id, std::string command, std::string arguments, bool bytes)
{
    auto window = window_.lock();
    if (!window)
        return;
    auto answer = [window, id](bool succeeded) {
        return [window, id, succeeded](std::string json) {
            post_to_window_thread([window, id, succeeded, json = std::move(json)]() mutable {
                if (window->frame)
                    window->frame->bridge->answer(id, succeeded, std::move(json));
            });
        };
    };
    // The address is read at the time of the call, so it is the page shown now that counts, not
    // the one first loaded.
    context_.on_call({std::move(command), std::move(arguments), bytes, window, is_own_page(view->url()),
                      answer(true), answer(false)});
}

}
