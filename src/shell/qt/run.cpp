#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

#include <QApplication>
#include <QEventLoop>
#include <QPixmap>
#include <QSessionManager>
#include <QSocketNotifier>
#include <QTimer>

#include "base/log.h"
#include "shell/qt/qt_shell.h"
#include "shell/qt/qt_text.h"
#include "shell/qt/schemes.h"

#include <X11/ICE/ICElib.h> // last: its macros are called like members of the toolkit

namespace pexlo {

namespace {

constexpr auto patience = std::chrono::seconds(12); // a later start waits a little longer

// What the toolkit and the engine are told, unless the environment says otherwise. In arguments of our own:
// the environment would reach every game and browser that the program starts.
std::vector<char*> engine_arguments(char* program)
{
    static char platform[] = "-platform", x11[] = "xcb", engine[] = "--webEngineArgs",
                fast_graphics[] = "--force_high_performance_gpu", no_sandbox[] = "--no-sandbox";
    std::vector<char*> arguments = {program};
    // Windows have a place on the screen, and toasts stand above games, only there.
    if (getenv("DISPLAY") && !getenv("QT_QPA_PLATFORM"))
        arguments.insert(arguments.end(), {platform, x11});
    arguments.insert(arguments.end(), {engine, fast_graphics});
    // From the first call on it would answer the whole network at port 5353, for names that no call uses.
    static char no_local_names[] = "--disable-features=WebRtcHideLocalIpsWithMdns";
    arguments.push_back(no_local_names);
    // What pages keep (their settings, an add-on's notes) would wait for minutes, and be lost in a crash.
    static char keep_soon[] = "--enable-aggressive-domstorage-flushing";
    arguments.push_back(keep_soon);
    // A process held ready for helpers that this engine runs as threads: it costs time at each start, and 8
    // MB.
    static char no_spare_process[] = "--no-unsandboxed-zygote";
    arguments.push_back(no_spare_process);
    // A call or a share goes on at its pace while nobody sees its page, and while a game wants the processor.
    static char timers_go_on[] = "--disable-background-timer-throttling",
                in_its_turn[] = "--disable-renderer-backgrounding";
    arguments.insert(arguments.end(), {timers_go_on, in_its_turn});
    // The engine refuses to start as root with its sandbox on.
    if (geteuid() == 0)
        arguments.push_back(no_sandbox);
    return arguments;
}

// Menus and dialogs that the program draws itself go with its pages.
QPalette dark()
{
    QPalette palette(QColor(0x1c, 0x22, 0x1f), QColor(0x12, 0x17, 0x14));
    palette.setColor(QPalette::Base, QColor(0x12, 0x17, 0x14));
    palette.setColor(QPalette::Disabled, QPalette::Text, QColor(0x9a, 0xa3, 0x9d));
    palette.setColor(QPalette::Disabled, QPalette::Light, Qt::transparent); // else such a text gets a shadow
    palette.setColor(QPalette::Shadow, QColor(0x3d, 0x46, 0x41)); // the lines between a menu's groups
    palette.setColor(QPalette::Highlight, QColor(0x2b, 0xff, 0x6e));
    palette.setColor(QPalette::HighlightedText, Qt::black);
    return palette;
}

// The toolkit would say so in ten lines and leave a core dump.
void tell_without_display(QtMsgType type, const QMessageLogContext&, const QString&)
{
    if (type != QtFatalMsg)
        return;
    std::fputs("Pexlo finds no display: it needs a desktop to run on.\n", stderr);
    std::_Exit(1);
}

// The system's wish that the program ends, and Ctrl-C, end it cleanly.
void end_on_signals(Shell& shell)
{
    static int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return;
    auto* asked = new QSocketNotifier(ends[0], QSocketNotifier::Read, qApp);
    QObject::connect(asked, &QSocketNotifier::activated, qApp, [&shell, asked] {
        asked->setEnabled(false);
        shell.exit(0);
    });
    for (int signal : {SIGTERM, SIGINT, SIGHUP})
        std::signal(signal, [](int) { (void)!write(ends[1], "", 1); });
}

// When the person logs out, the toolkit would only close windows, and be refused: the desktop would wait for
// the program and then cut it off. Nor does the desktop bring it back by itself at the next login, with its
// window open.
class SessionEnd : public QObject {
public:
    explicit SessionEnd(Shell& shell) : QObject(qApp), shell_(shell)
    {
        qApp->installEventFilter(this);
        connect(qApp, &QGuiApplication::saveStateRequest, this,
                [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); });
        // MATE hangs up as soon as it has told. Left to itself, the library would end the program at once.
        IceSetIOErrorHandler([](IceConn) { QApplication::postEvent(qApp, new QEvent(QEvent::Quit)); });
    }

    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        if (receiver != qApp || event->type() != QEvent::Quit)
            return false;
        shell_.exit(0);
        return true;
    }

private:
    Shell& shell_;
};

// Whether everything ended in time. Threads may ask for a window until their very end, so this one goes on
// answering.
bool end_beside(std::function<void()> ending)
{
    constexpr int in_time = 0, too_late = 1;
    // Left to a thread that is still busy.
    auto* loop = new QEventLoop;
    std::thread thread([loop, ending = std::move(ending)] {
        ending();
        QMetaObject::invokeMethod(loop, [loop] { loop->exit(in_time); });
    });
    QTimer::singleShot(patience, loop, [loop] { loop->exit(too_late); });
    if (loop->exec() != in_time) {
        thread.detach();
        return false;
    }
    thread.join();
    delete loop;
    return true;
}

}

void run(Application application, char* program)
{
    register_schemes(application);
    // Without it the engine shows screen readers empty windows. Pages are described only while one listens.
    // It takes no argument for this; programs with the same engine that Pexlo starts are described by it,
    // too.
    if (!qEnvironmentVariableIsSet("QTWEBENGINE_ENABLE_LINUX_ACCESSIBILITY"))
        qputenv("QTWEBENGINE_ENABLE_LINUX_ACCESSIBILITY", "1");
    auto arguments = engine_arguments(program);
    int count = static_cast<int>(arguments.size()), code = 0;
    {
        arguments.push_back(nullptr);
        qInstallMessageHandler(tell_without_display);
        QApplication qt(count, arguments.data());
        qInstallMessageHandler(nullptr);
        QApplication::setQuitOnLastWindowClosed(false);
        QApplication::setApplicationName(qt_text(application.name));
        QApplication::setDesktopFileName(qt_text(application.identifier));
        QPixmap icon;
        if (icon.loadFromData(QByteArray::fromStdString(application.icon_png)))
            QApplication::setWindowIcon(icon);

        QApplication::setPalette(dark());
        QtShell shell(application);
        end_on_signals(shell);
        new SessionEnd(shell);
        if (auto ready = application.setup(shell); !ready) {
            log_warning("{} could not start: {}", application.name, ready.error().message());
            std::_Exit(1);
        }
        code = QApplication::exec();
        shell.end();
        if (!end_beside(application.on_exit)) {
            // Whoever is still busy may turn to the shell at any time: it stays, without its pages.
            shell.close_pages();
            log_warning("{} ended while some of its work still went on", application.name);
            std::_Exit(code);
        }
    }
    std::exit(code);
}

}
