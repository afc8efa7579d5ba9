/*
 * Keeps the tray icon in step with the game being played and turns its clicks and menu items into
 * actions on the windows. It also listens to window events, to tell the person once when the
 * program goes on without a tray.
 */
#include "windows/tray.h"

#include "core/app_state.h"
#include "shell/shell.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

void choose(Core& core, std::string_view item)
{
    if (item == "quit")
        return core.shell.exit(0);
    // No return here: the main window opens for this item too, as for any other but "quit".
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

void tell_of_missing_tray(Core& core, std::function<bool()> has_tray)
{
    // The flag is shared because the listener is a const lambda, which could not change a plain
    // captured bool.
    core.windows->happened.listen([&core, has_tray = std::move(has_tray),
                                   told = std::make_shared<bool>(false)](const WindowEvent& event) {
        if (event.kind != WindowEvent::Kind::CloseRequested || event.label != "main")
            return;
        // Windows::handle sets prevent_close before it emits the event. The flag is exchanged
        // last, so a close with a tray present does not use up the one note.
        bool goes_on = event.prevent_close || core.app->settings.copy().closeToTray;
        if (goes_on && !has_tray() && !std::exchange(*told, true))
            core.toasts->show_no_tray();
    });
}

}
