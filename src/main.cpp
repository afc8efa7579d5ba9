// The program as it runs: from its start (alone, as a message to the one that runs already, or as its own
// installer) to its clean end.
#include <algorithm>
#include <cstdlib>
#include <future>
#include <string>
#include <vector>

#include <fmt/format.h>

#include "api/client.h"
#include "app/assets.h"
#include "app/features.h"
#include "app/links.h"
#include "base/log.h"
#include "base/memory.h"
#include "base/text.h"
#include "connection/account.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "core/dispatch.h"
#include "platform/autostart.h"
#include "platform/folders.h"
#include "platform/installation.h"
#include "platform/language.h"
#include "platform/motion.h"
#include "platform/opener.h"
#include "platform/secret_store.h"
#include "platform/single_instance.h"
#include "setup/installer.h"
#include "setup/setup_run.h"
#include "setup/updates.h"
#include "shell/shell.h"
#include "shell/tray_presence.h"
#include "windows/commands.h"
#include "windows/tray.h"
#include "windows/windows.h"

// The packed page, linked into the program.
extern "C" const char pexlo_page_begin[], pexlo_page_end[];

namespace pexlo {

namespace {

constexpr auto version = PEXLO_VERSION;

// {}: the digests of the page's scripts.
constexpr auto content_policy =
    "default-src 'self'; base-uri 'none'; font-src 'self'; form-action 'none'; object-src 'none'; "
    "frame-src 'none'; connect-src 'self' ipc: http://ipc.localhost; "
    "img-src 'self' data: https: "
    "http://pexlo-clip.localhost pexlo-clip: http://pexlo-cfile.localhost pexlo-cfile:; "
    "media-src 'self' data: "
    "http://pexlo-clip.localhost pexlo-clip: http://pexlo-cfile.localhost pexlo-cfile:; "
    "script-src 'self' 'wasm-unsafe-eval' http://pexlo-module.localhost pexlo-module: {}; "
    "style-src 'self' 'unsafe-inline' http://pexlo-module.localhost pexlo-module:";

// The service that the program talks to may stand behind an authority of its own; its pictures are then shown
// too.
void trust_service(Application& application)
{
    // With the variable unset the application keeps the defaults of both trusted fields.
    const char* authority = std::getenv("PEXLO_SERVICE_CA");
    if (!authority)
        return;
    auto host = service_origin();
    // The scheme goes first and the port after it, since the host is wanted bare. The order
    // matters: the search for a colon would otherwise stop at the one in "://". An origin without
    // a port is taken to its end, because substr accepts npos as a length.
    host.erase(0, host.find("://") + 3);
    application.trusted_host = host.substr(0, host.find(':'));
    // A file that cannot be read gives an empty authority and does not stop the start.
    application.trusted_authority = read_file(authority).value_or("");
}

// Turns a result into what the process returns: 0 for success, 1 for a failure, whose message is
// logged first because the number alone does not tell the cause.
int exit_code(const Result<>& result)
{
    if (!result)
        log_warning("{}", result.error().message());
    return result ? 0 : 1;
}

// What the program and its installer have in common: name, icon and page.
Application application_in(const Path& data_folder)
{
    // Static because the asset handler below uses it without a capture and is called long after
    // this function has returned. The size of the page is the distance between its two linked
    // symbols.
    static const AssetTable assets{
        {pexlo_page_begin, static_cast<std::size_t>(pexlo_page_end - pexlo_page_begin)}};
    Application application;
    application.identifier = "net.pexlo.desktop";
    application.name = "Pexlo";
    application.icon_png = assets.get("/icon.png").value_or("");
    application.data_folder = data_folder;
    // The policy has one placeholder, in script-src. The digests come from the same table that
    // serves the page, so the two cannot drift apart when a script changes.
    application.content_policy = fmt::format(content_policy, assets.script_digests());
    application.asset = [](std::string_view path) -> std::optional<SchemeContent> {
        auto served = assets.serve(path);
        if (!served)
            return std::nullopt;
        return SchemeContent{std::string(served->type), std::move(served->content), 0, {}};
    };
    // Worked out once, when the application is made: a desktop setting that changes later does not
    // alter this text.
    application.page_facts =
        write_json({{"service", service_origin()},
                    {"desktop", {{"dates", desktop_dates()}, {"reducesMotion", desktop_reduces_motion()}}}});
    return application;
}

// The program as it runs: made when it starts, gone when it ends.
class Program {
public:
    Program(Platform system, std::vector<std::string> arguments)
        : system_(std::move(system)), arguments_(std::move(arguments))
    {
        add_commands(commands_);
    }

    Application application();

private:
    Result<> begin(Shell& shell);
    void open_outside(const std::string& url);
    void started_again(const std::vector<std::string>& arguments);
    void end();

    Platform system_;
    std::vector<std::string> arguments_;
    Commands commands_;
    // Asks for core_ at each call, since there is none yet when this member is made. The order of
    // the members counts: commands_ has to exist before dispatch_ is built from it, and core_,
    // declared last, is destroyed first.
    Dispatch dispatch_{commands_, [this] { return core_.get(); }};
    // Empty until begin() makes it and again after end().
    std::unique_ptr<Core> core_;
};

// Only ties the handlers together; the Core comes later, when the shell calls setup. The handlers
// hold `this`, so the Program must stay where it is until run() is done with them.
Application Program::application()
{
    auto application = application_in(system_.folders->data());
    for (auto [name, serve] : feature_schemes())
        application.schemes.emplace_back(name, [this, serve](SchemeRequest request) {
            // The request moves into the job, which answers it there; the handler itself returns
            // nothing to the shell.
            core_->run([&core = *core_, serve, request = std::move(request)] {
                request.answer(serve(core, request));
            });
        });
    application.run_beside = [this](std::function<void()> job) { core_->run(std::move(job)); };
    application.on_call = [this](PageCall call) { dispatch_.handle(std::move(call)); };
    // Window events may arrive before begin() has made the Core or after end() has dropped it;
    // those are ignored.
    application.on_window_event = [this](WindowEvent& event) {
        if (core_)
            core_->windows->handle(event);
    };
    application.open_outside = [this](std::string_view url) {
        // The address is copied into a string, as the view need not outlive this call while the
        // job may run later.
        core_->run([this, url = std::string(url)] { open_outside(url); });
    };
    trust_service(application);
    application.setup = [this](Shell& shell) { return begin(shell); };
    application.on_exit_requested = [](ExitRequest& request) {
        // Without a window the program lives on in the tray.
        request.prevent = !request.code;
    };
    application.on_exit = [this] { end(); };
    return application;
}

Result<> Program::begin(Shell& shell)
{
    // Has to come before the Core is made, because system_ is handed to it there.
    system_.dialogs = window_dialogs();
    core_ = std::make_unique<Core>(shell, system_, std::make_shared<SystemClock>(), version,
                                   system_.folders->data());
    // A failure here ends begin() with the error, before a window is shown or the listener is
    // started.
    TRY(make_features(*core_));
    // The first argument is the program itself and is left out: from {"pexlo", "--background"}
    // only "--background" is kept.
    core_->updates->arguments.set({arguments_.begin() + 1, arguments_.end()});
    open_links(*core_, arguments_);
    // A start in the background shows no window at first. Whether one is needed is known only
    // after waiting for the account, so that wait is a job and does not hold up the rest of
    // begin(). The window then opens if nobody is signed in, unless the program is already
    // stopping.
    if (!holds(arguments_, "--background"))
        core_->windows->show_main();
    else
        core_->run([&core = *core_] {
            if (!core.connection->account->await_signed_in() && !core.clock->stopping())
                core.windows->show_main();
        });

    refresh_tray(*core_);
    tell_of_missing_tray(*core_, desktop_has_tray);
    if (core_->app->settings.copy().launchAtStartup)
        (void)system_.autostart->set(true); // the program may lie elsewhere now
    begin_features(*core_);
    // Comes last, so that a message from another start finds the Core and its features complete.
    // The callback returns true only after the shell has taken up the posted work, and false if
    // that work was thrown away.
    system_.single_instance->listen([this, &shell](std::vector<std::string> arguments) {
        // Work that comes while the program ends is dropped, and the promise with it.
        auto begun = std::make_shared<std::promise<void>>();
        auto answer = begun->get_future();
        // The promise must be moved into the job, not copied. If this side kept a share of it, a
        // dropped job would not break the promise, and get() below would wait for good.
        shell.post([this, arguments = std::move(arguments), begun = std::move(begun)] {
            // Set before the work itself, so the other start learns that its message has arrived
            // and need not wait for links and windows.
            begun->set_value();
            started_again(arguments);
        });
        // get() throws a future_error when the job was destroyed without running, since its
        // promise went with it.
        try {
            answer.get();
            return true;
        } catch (const std::future_error&) {
            return false;
        }
    });
    return {};
}

// Links on pages lead to the web, to a mail program or to a phone, and nowhere else on this PC.
void Program::open_outside(const std::string& url)
{
    // An address matches at most one entry, as "https:" does not begin with "http:", so it is
    // opened once at most. The comparison respects case, and an address that matches nothing, such
    // as one with "file:", is silently dropped.
    for (std::string_view scheme : {"https:", "http:", "mailto:", "tel:"})
        if (url.starts_with(scheme))
            (void)system_.opener->open_address(url);
}

void Program::started_again(const std::vector<std::string>& arguments)
{
    // The exit is asked for with a code, which is what on_exit_requested looks at to tell it from
    // the closing of the last window. Links that came along are then not opened.
    if (holds(arguments, "--quit"))
        return core_->shell.exit(0);
    open_links(*core_, arguments);
    core_->windows->show_main();
}

void Program::end()
{
    // The listener goes first, because the work it posts uses the Core that the next line
    // destroys.
    system_.single_instance->stop_listening();
    core_.reset();
}

// One window that installs, updates or removes; closing it ends the program.
[[noreturn]] void run_setup(Platform system, const LaunchMode& mode, char* program)
{
    // Empty until the setup handler below fills it. The handlers refer to the locals of this
    // function, which works because run() does not come back and so the locals stay in place.
    std::unique_ptr<SetupRun> setup;
    Commands commands;
    add_window_commands(commands);
    add_setup_commands(commands);
    const Dispatch dispatch(commands, [&] { return setup.get(); });

    auto application = application_in({}); // it needs no room on the disk, and leaves nothing there
    application.name = "Pexlo setup";
    application.run_beside = [&](std::function<void()> job) { setup->run(std::move(job)); };
    application.on_call = [&](PageCall call) { dispatch.handle(std::move(call)); };
    application.on_window_event = [](WindowEvent&) {};
    application.open_outside = [](std::string_view) {};
    // The icon is copied into the handler here, since the application it comes from is moved into
    // run() before the handler is called.
    application.setup = [&, icon = application.icon_png](Shell& shell) {
        system.dialogs = window_dialogs();
        setup = std::make_unique<SetupRun>(shell, system, version, mode, icon);
        return setup->open_window();
    };
    // Leaves the request as it is, unlike the handler in Program, so closing the window is not
    // held back.
    application.on_exit_requested = [](ExitRequest&) {};
    application.on_exit = [&] {
        delete_uninstall_copy(system.installation->running_program());
        setup.reset();
    };
    run(std::move(application), program);
}

int uninstall_quietly(const Platform& system, const Path& folder)
{
    // Wipes the history without asking and drops the reports of progress, as there is no window to
    // show them.
    auto remove = [&] { return run_uninstall(system, folder, History::Wipe, [](const SetupProgress&) {}); };
    auto removed = remove();
    // Nobody is told to try again.
    if (!removed && system.secrets->stays_locked())
        removed = remove();
    // Done whether or not the removal succeeded. The exit code comes from the last attempt, so a
    // second try that works makes up for the first.
    delete_uninstall_copy(system.installation->running_program());
    return exit_code(removed);
}

}

}

// Sorts the start by its launch mode. The ways of removing and installing are dealt with before
// the single instance is claimed, so they neither wait for a running program nor send it a
// message.
int main(int count, char** texts)
{
    using namespace pexlo;
    share_heaps_among_threads();
    write_no_core_files();
    std::vector<std::string> arguments(texts, texts + count);
    auto system = this_system();
    auto mode = parse_launch_mode(arguments, is_installed_copy(system.installation->running_program()));
    if (mode.kind == LaunchMode::Kind::Uninstall) {
        // Returning 0 here says that the copy was started, not that the removal has succeeded; the
        // copy goes on by itself.
        auto started = start_uninstall_copy(system, mode.quiet);
        if (started)
            return 0;
        // Where a copy has no room, what is to be removed does it itself.
        log_warning("{}", started.error().message());
        mode = {.kind = LaunchMode::Kind::UninstallRun,
                .quiet = mode.quiet,
                .folder = system.installation->running_program().parent_path()};
    }
    // Must stand before the next test, which would also catch this mode and open a window.
    if (mode.kind == LaunchMode::Kind::UninstallRun && mode.quiet)
        return uninstall_quietly(system, mode.folder);
    // run_setup() does not return, so the `system` moved into it is not used again below.
    if (mode.kind != LaunchMode::Kind::Normal)
        run_setup(std::move(system), mode, texts[0]);

    auto is_first = system.single_instance->claim(arguments);
    if (!is_first) {
        log_warning("{}", is_first.error().message());
        return 1;
    }
    // A later start has nothing left to do. A first start with "--quit" found no program to end,
    // and that counts as success too.
    if (!*is_first || holds(arguments, "--quit"))
        return 0;
    Program program(std::move(system), std::move(arguments));
    run(program.application(), texts[0]);
}
