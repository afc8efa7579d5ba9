/*
 * Runs the program as its own setup window and answers the commands of that window's page. The
 * page asks for setup_info, then calls for an install, an update or a removal, and setup_finish
 * ends the process. The commands share the SetupState inside the SetupRun: its mode decides which
 * work is allowed, and `installed` carries the result of the work to setup_finish.
 */
#include "setup/setup_run.h"

#include <cmath>

#include "platform/dialogs.h"
#include "platform/installation.h"
#include "setup/installer.h"

namespace pexlo {

namespace {

SetupState& state_of(Core& core)
{
    // The cast is unchecked, so a Core of another class here would be undefined behaviour.
    return static_cast<SetupRun&>(core);
}

bool removes(const LaunchMode& mode)
{
    return mode.kind == LaunchMode::Kind::UninstallRun;
}

// One piece of work at a time, with its progress on the page.
Result<> work(Core& core, const std::function<Result<>(const ProgressSink&)>& steps)
{
    auto& working = state_of(core).working;
    // exchange() gives the former value, so of two calls at the same moment one sees false and
    // goes on.
    if (working.exchange(true))
        return said("Setup is still at work.");
    auto result = steps([&core](const SetupProgress& step) { core.emit(events::setup_progress, step); });
    working = false;
    return result;
}

SetupInfo setup_info(Core& core)
{
    const auto& mode = state_of(core).mode;
    const auto& installation = *core.system.installation;
    std::error_code unknown;
    auto bytes = static_cast<double>(std::filesystem::file_size(installation.running_program(), unknown));
    // Megabytes to one decimal: 7,654,321 bytes are 7.2997, times ten rounds to 73, which gives
    // 7.3. A size that cannot be read shows as 7.0.
    SetupInfo info{.mode = mode.update ? "update" : "install",
                   .version = core.version,
                   .defaultDir = installation.default_folder().string(),
                   .sizeMb = unknown ? 7.0 : std::round(bytes / (1 << 20) * 10) / 10,
                   .quiet = mode.quiet,
                   .relaunch = mode.restart};
    if (removes(mode))
        info.mode = "uninstall";
    if (auto existing = installation.existing_folder())
        info.existingDir = existing->string();
    return info;
}

Result<> setup_install(Core& core, SetupOptions options)
{
    auto& state = state_of(core);
    if (removes(state.mode))
        return rejected(403);
    return work(core, [&](const ProgressSink& report) -> Result<> {
        auto program = state.mode.update ? run_update(core.system, state.icon_png, report)
                                         : run_install(core.system, options, state.icon_png, report);
        // After a failure TRY leaves here and `installed` keeps its former value, on which
        // setup_finish falls back.
        state.installed.set(TRY(program));
        return {};
    });
}

std::optional<std::string> setup_pick_folder(Core& core)
{
    auto folder = core.system.dialogs->pick_folder("Where should Pexlo be installed?");
    return folder ? std::optional(folder->string()) : std::nullopt;
}

Result<> setup_finish(Core& core, bool launch)
{
    auto& state = state_of(core);
    auto& installation = *core.system.installation;
    if (launch) {
        // After an update that failed: the version that was there.
        auto former = installation.existing_folder().value_or(installation.default_folder());
        auto program = state.installed.copy().value_or(installation.program_in(former));
        // A program that does not start returns its error before exit(), so the window stays to
        // show it.
        TRY(installation.start(program, state.mode.arguments));
    }
    core.shell.exit(0);
    return {};
}

Result<> uninstall_run(Core& core, bool wipe_data)
{
    const auto& mode = state_of(core).mode;
    // The mirror of the check in setup_install: a window opened for setup cannot remove, and one
    // opened for removal cannot install.
    if (!removes(mode))
        return rejected(403);
    return work(core, [&](const ProgressSink& report) {
        return run_uninstall(core.system, mode.folder, wipe_data ? History::Wipe : History::Keep, report);
    });
}

}

// The bases are built in the order of the class declaration, SetupState before Core, and destroyed
// in reverse.
SetupRun::SetupRun(Shell& the_shell, Platform the_system, std::string the_version, LaunchMode the_mode,
                   std::string the_icon)
    : SetupState{std::move(the_mode), std::move(the_icon), {}, false}
    , Core(the_shell, std::move(the_system), std::make_shared<SystemClock>(), std::move(the_version), {})
{}

Result<> SetupRun::open_window()
{
    TRY(shell.open({.label = "setup",
                    .page = removes(mode) ? "index.html?window=uninstall" : "index.html?window=setup",
                    .title = removes(mode) ? "Remove Pexlo" : "Pexlo Setup",
                    .size = {760, 520},
                    .resizable = false,
                    .frame = false,
                    .background = "#070908"}));
    return {};
}

void add_setup_commands(Commands& commands)
{
    commands.add("setup_finish", setup_finish);
    commands.add("setup_info", setup_info);
    commands.add("setup_install", setup_install);
    commands.add("setup_pick_folder", setup_pick_folder);
    commands.add("uninstall_run", uninstall_run);
}

}
