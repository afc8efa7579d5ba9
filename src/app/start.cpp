#include "app/start.h"

#include "app/assets.h"
#include "app/features.h"
#include "core/dispatch.h"
#include "platform/folders.h"
#include "platform/platform.h"
#include "shell/shell.h"

// The packed page, linked into the program.
extern "C" const char pexlo_page_begin[], pexlo_page_end[];

namespace pexlo {

namespace {

constexpr auto version = "0.36.2";

constexpr auto content_policy =
    "default-src 'self'; base-uri 'none'; connect-src ipc: http://ipc.localhost; font-src 'self'; form-action 'none'; "
    "img-src 'self' data: https: http://pexlo-clip.localhost pexlo-clip: http://pexlo-cfile.localhost pexlo-cfile:; "
    "media-src 'self' data: http://pexlo-clip.localhost pexlo-clip: http://pexlo-cfile.localhost pexlo-cfile:; "
    "object-src 'none'; script-src 'self' 'wasm-unsafe-eval' http://pexlo-module.localhost pexlo-module:; "
    "style-src 'self' 'unsafe-inline' http://pexlo-module.localhost pexlo-module:";

}

void start(int, char** argv)
{
    auto system = this_system();
    const AssetTable assets({pexlo_page_begin, static_cast<std::size_t>(pexlo_page_end - pexlo_page_begin)});
    Commands commands;
    add_commands(commands);
    std::unique_ptr<Core> core;
    Dispatch dispatch(commands, [&core] { return core.get(); });

    Application application;
    application.identifier = "net.pexlo.desktop";
    application.name = "Pexlo";
    application.data_folder = system.folders->data();
    application.content_policy = content_policy;
    application.asset = [&assets](std::string_view path) -> std::optional<SchemeContent> {
        auto served = assets.serve(path);
        if (!served)
            return std::nullopt;
        return SchemeContent{std::string(served->type), std::move(served->content), 0, {}};
    };
    application.on_call = [&dispatch](PageCall call) { dispatch.handle(std::move(call)); };
    application.setup = [&](Shell& shell) -> Result<> {
        core = std::make_unique<Core>(shell, system, std::make_shared<SystemClock>(), version, system.folders->data());
        TRY(start_features(*core));
        TRY(shell.open({.label = "main",
                        .page = "index.html",
                        .size = {1180, 760},
                        .smallest_size = Size{900, 600},
                        .frame = false,
                        .background = "#070908"}));
        return {};
    };
    application.on_exit = [&core] { core.reset(); };
    run(std::move(application), argv[0]);
}

}
