#include "windows/tray.h"

#include "core/app_state.h"
#include "shell/shell.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

void choose(Core& core, std::string_view item)
{
    if (item == "quit")
        return core.shell.exit(0);
    if (item == "updates")
        core.run([&core] { core.app->update_check_wanted.emit(); });
    core.windows->show_main();
}

}

void refresh_tray(Core& core)
{
    // The game is read where the icon changes: of two changes at once the later one stays.
    core.shell.post([&core] {
        auto game = core.app->playing.copy();
        core.shell.set_tray({
            .tooltip = game ? "Pexlo - playing " + game->name : "Pexlo",
            .menu = {{"playing", game ? "Playing " + game->name : "Not playing", false},
                     {},
                     {"open", "Open Pexlo"},
                     {"updates", "Check for updates"},
                     {"quit", "Quit"}},
            .on_item = [&core](std::string_view item) { choose(core, item); },
            .on_click = [&core] { core.windows->show_main(); },
        });
    });
}

}
