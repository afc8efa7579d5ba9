/*
 * Keeps the program's windows in a map by label, gives them one web profile, and carries calls
 * between the application and their pages. The map and ended_ belong to the window thread, so work
 * on them is sent there: ask_window_thread where an answer is needed, post_to_window_thread or
 * post where it is not. Many of the application's handlers are wrapped by while_running, which
 * silences them once ended_ is set. At the end the event loop stops, then end() cuts the
 * application off, then close_pages() deletes the frames and after them the profile.
 */
#include "shell/qt/qt_shell.h"

#include <charconv>

#include <QApplication>
#include <QDialog>
#include <QMenu>
#include <QScreen>
#include <QSystemTrayIcon>
#include <QThreadPool>
#include <QTimer>
#include <QWebEngineProfile>
#include <QWebEngineSettings>

#include "base/memory.h"
#include "base/text.h"
#include "shell/channel.h"
#include "shell/qt/page_bridge.h"
#include "shell/qt/qt_text.h"
#include "shell/qt/schemes.h"
#include "shell/qt/window_thread.h"
#include "shell/tray_presence.h"

namespace pexlo {

namespace {

class PageChannel final : public Channel {
public:
    PageChannel(std::shared_ptr<QtWindow> window, int id) : window_(std::move(window)), id_(id) {}

private:
    void deliver(std::string message, bool bytes) override
    {
        // A QString made from UTF-8 would not keep raw bytes as they are, so they go as Base64;
        // the flag tells the receiver which of the two it got.
        window_->send(id_, qt_text(bytes ? base64_encode(message) : std::move(message)), bytes);
    }

    std::shared_ptr<QtWindow> window_;
    int id_;
};

// The timer fires on the window thread, where qApp lives; the work itself goes to a pool thread,
// so that the windows need not wait for it.
void return_memory_after(std::chrono::seconds time)
{
    QTimer::singleShot(time, qApp, [] { QThreadPool::globalInstance()->start(return_unused_memory); });
}

// Without a data folder it keeps nothing.
std::unique_ptr<QWebEngineProfile> profile_of(const Application& application)
{
    if (application.data_folder.empty())
        return std::make_unique<QWebEngineProfile>();
    // A new profile writes into a folder named after the program's maker before it can be told its own.
    QApplication::setOrganizationName(qt_text(application.identifier) + "/page");
    // The name makes this a profile that is kept on disk; one without a name, as above, lives in
    // memory.
    auto profile = std::make_unique<QWebEngineProfile>("pexlo");
    QApplication::setOrganizationName({});
    auto folder = qt_text(application.data_folder);
    profile->setPersistentStoragePath(folder + "/page");
    profile->setCachePath(folder + "/page-cache");
    return profile;
}

}

QtShell::QtShell(Application& application) : application_(application)
{
    profile_ = profile_of(application);
    profile_->settings()->setAttribute(QWebEngineSettings::FocusOnNavigationEnabled, false);
    profile_->settings()->setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, true);
    profile_->settings()->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, false);
    profile_->settings()->setAttribute(QWebEngineSettings::FullScreenSupportEnabled, true);

    auto install = [&](const char* name, std::function<void(SchemeRequest)> handler) {
        auto* scheme = new SchemeHandler(std::move(handler), while_running(application.run_beside));
        // The profile does not own a handler that is installed; as its child the handler is
        // deleted with it.
        scheme->setParent(profile_.get());
        profile_->installUrlSchemeHandler(name, scheme);
    };
    install(page_scheme, [this, serve_file = page_handler(application)](SchemeRequest request) {
        // An answer waiting in some window's bridge goes before the files, and the first match
        // ends the search. A path that no bridge knows falls through to serve_file. A window can
        // be without frame or bridge, hence the checks.
        for (const auto& [label, window] : windows_)
            if (window->frame && window->frame->bridge)
                if (auto answer = window->frame->bridge->take_answer(request.path))
                    return request.answer(
                        SchemeContent{.type = "application/json", .bytes = *std::move(answer)});
        serve_file(std::move(request));
    });
    std::vector<std::string> names;
    for (const auto& [name, handler] : application.schemes) {
        install(name.c_str(), while_running(handler));
        names.push_back(name);
    }
    auto* interceptor = new LocalhostInterceptor(std::move(names));
    interceptor->setParent(profile_.get());
    profile_->setUrlRequestInterceptor(interceptor);

    // Each frame that open() makes is given this context. on_event is not wrapped by
    // while_running, because window_event has to keep windows_ right even after the end.
    context_ = {.profile = profile_.get(),
                .page_facts = application.page_facts,
                .on_call = while_running(application.on_call),
                .on_event = [this](WindowEvent& event) { window_event(event); },
                .open_outside = while_running(application.open_outside),
                .trusted_host = application.trusted_host,
                .trusted_authority = application.trusted_authority};
}

// The application is taken apart beside this thread once it ends: nothing may reach into it then.
template <class Answer, class... Arguments>
std::function<Answer(Arguments...)> QtShell::while_running(std::function<Answer(Arguments...)> handler) const
{
    // An absent handler stays absent, so that whoever gets the result can still test for it.
    if (!handler)
        return nullptr;
    // ended_ is read at each call, not at the wrapping, so windows opened long before are silenced
    // too. The caller then gets a default value, such as false for a bool. The result must not be
    // called once the shell is gone.
    return [this, handler = std::move(handler)](Arguments... arguments) {
        return ended_ ? Answer() : handler(std::forward<Arguments>(arguments)...);
    };
}

QtShell::~QtShell()
{
    close_pages();
}

void QtShell::close_pages()
{
    for (auto& [label, window] : windows_)
        delete window->frame;
    profile_.reset(); // after the pages that it belongs to
}

Result<WindowPtr> QtShell::open(WindowOptions options)
{
    return ask_window_thread([&]() -> Result<WindowPtr> {
        if (ended_)
            return said("Pexlo is closing.");
        if (windows_.contains(options.label))
            return said("That window is open already.");
        options.on_loaded = while_running(std::move(options.on_loaded));
        options.may_navigate = while_running(std::move(options.may_navigate));
        auto window = std::make_shared<QtWindow>(options.label);
        // The label has to be read before the options are moved into the frame. The map owns the
        // QtWindow, not its frame.
        windows_[options.label] = window;
        window->frame = new WindowFrame(context_, std::move(options), window);
        window->frame->show_in_place();
        return_memory_after(std::chrono::seconds(15)); // what loading it and its first pictures took
        return window;
    });
}

WindowPtr QtShell::find(std::string_view label) const
{
    return ask_window_thread([&]() -> WindowPtr {
        auto found = windows_.find(label);
        return found == windows_.end() ? nullptr : found->second;
    });
}

std::vector<WindowPtr> QtShell::windows() const
{
    return ask_window_thread([&] {
        std::vector<WindowPtr> all;
        for (const auto& [label, window] : windows_)
            all.push_back(window);
        return all;
    });
}

std::vector<Monitor> QtShell::monitors() const
{
    return ask_window_thread([] {
        std::vector<Monitor> all;
        for (const auto* screen : QGuiApplication::screens())
            all.push_back(monitor_of(screen));
        return all;
    });
}

void QtShell::emit_json(std::string_view event, std::string_view payload)
{
    post_to_window_thread([this, event = std::string(event), payload = std::string(payload)] {
        for (auto& [label, window] : windows_)
            window->emit_json(event, payload);
    });
}

std::shared_ptr<Channel> QtShell::channel(const WindowPtr& window, std::string_view text)
{
    // "__CHANNEL__:7" gives id 7. A null pointer answers a text without the prefix, one without a
    // number, a number too large for int, and one with something behind it: in "7x" the parser
    // stops at the x, short of the end.
    constexpr std::string_view prefix = "__CHANNEL__:";
    int id = 0;
    if (!text.starts_with(prefix))
        return nullptr;
    text.remove_prefix(prefix.size());
    auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), id);
    if (failure != std::errc() || end != text.data() + text.size())
        return nullptr;
    auto qt_window = std::static_pointer_cast<QtWindow>(window);
    auto channel = std::make_shared<PageChannel>(qt_window, id);
    // The window is handed a weak pointer, since the channel holds the window: two strong ones
    // could keep each other alive.
    qt_window->open_channel(id, channel);
    return channel;
}

void QtShell::set_tray(Tray tray)
{
    post_to_window_thread([this, tray = std::move(tray)] {
        if (!tray_) {
            tray_menu_ = std::make_unique<QMenu>();
            tray_ = std::make_unique<QSystemTrayIcon>(QApplication::windowIcon());
            tray_->setContextMenu(tray_menu_.get());
        }
        tray_->setToolTip(qt_text(tray.tooltip));
        // Deletes the old actions and with them their connections, so no old item calls back.
        tray_menu_->clear();
        for (const auto& item : tray.menu) {
            if (item.text.empty()) {
                tray_menu_->addSeparator();
                continue;
            }
            // A single "&" would mark the next letter as the item's key.
            auto* action = tray_menu_->addAction(qt_text(item.text).replace("&", "&&"));
            action->setEnabled(item.enabled);
            QObject::connect(action, &QAction::triggered, action,
                             [chosen = tray.on_item, id = item.id] { chosen(id); });
        }
        // The icon outlives each call: without this, one click would run the old on_click and the
        // new one.
        tray_->disconnect();
        QObject::connect(tray_.get(), &QSystemTrayIcon::activated, tray_.get(),
                         [clicked = tray.on_click](QSystemTrayIcon::ActivationReason reason) {
                             if (reason == QSystemTrayIcon::Trigger)
                                 clicked();
                         });
        // On a desktop whose tray comes later, so does the icon.
        tray_->show();
    });
}

bool desktop_has_tray()
{
    return QSystemTrayIcon::isSystemTrayAvailable();
}

void QtShell::post(std::function<void()> work)
{
    // Tested when the work's turn comes, not when it is posted, so work still queued at the end is
    // dropped.
    auto unless_ended = [this, work = std::move(work)] {
        if (!ended_)
            work();
    };
    QMetaObject::invokeMethod(qApp, std::move(unless_ended), Qt::QueuedConnection);
}

bool QtShell::on_window_thread() const
{
    return pexlo::on_window_thread();
}

void QtShell::exit(int code)
{
    // By way of post(), so a second exit() waiting behind this one is dropped. Unlike in
    // window_event, request.prevent is not looked at: the application is told, but cannot stay.
    post([this, code] {
        ExitRequest request{code};
        application_.on_exit_requested(request);
        ended_ = true; // what was posted since is no longer done
        QApplication::exit(code);
    });
}

void QtShell::window_event(WindowEvent& event)
{
    if (event.kind == WindowEvent::Kind::Destroyed) {
        // Done before the application hears of it, and even after the end: windows_ must not list
        // a window that is gone.
        windows_.erase(event.label);
        return_memory_after(std::chrono::seconds(3)); // the engine takes its page apart by and by
    }
    if (ended_)
        return;
    application_.on_window_event(event);
    // Looked at after on_window_event, so a window opened there keeps the program running.
    if (event.kind != WindowEvent::Kind::Destroyed || !windows_.empty())
        return;
    ExitRequest request;
    application_.on_exit_requested(request);
    if (!request.prevent)
        QApplication::exit(0);
}

void QtShell::end()
{
    ended_ = true;
    // The icon points to the menu without owning it, so it goes first.
    tray_.reset();
    tray_menu_.reset();
    for (auto& [label, window] : windows_)
        window->frame->hide();
    // Somebody waits for the answer of each.
    for (auto* window : QApplication::topLevelWidgets())
        if (auto* dialog = qobject_cast<QDialog*>(window))
            dialog->reject();
}

}
