#include "app/features.h"

#include "api/client.h"
#include "app/commands.h"
#include "app/settings.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "files/picked_files.h"
#include "library/library.h"
#include "modules/modules.h"
#include "share/share.h"
#include "social/social.h"
#include "windows/commands.h"
#include "windows/toasts.h"
#include "windows/tray.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// What the features below others have done by those above them.
void connect_features(Core& core)
{
    core.app->playing_changed = [&core, tell_friends = core.app->playing_changed] {
        refresh_tray(core);
        tell_friends();
    };

    auto& shown = core.connection->windows;
    shown.show_friend_playing = [&core](const FriendPlaying& playing) {
        core.toasts->show_friend_playing(playing);
    };
    shown.may_ask_for_rating = [&core] { return !core.app->rate_prompt.copy() && !core.toasts->blocked(); };
    shown.ask_for_rating = [&core](const RatePrompt& prompt) {
        core.app->rate_prompt.set(prompt);
        core.windows->show_rate();
    };
    core.windows->at_event([&core](const WindowEvent& event) {
        if (event.kind == WindowEvent::Kind::Destroyed && event.label == "rate")
            core.app->rate_prompt.set(std::nullopt); // closed without an answer: not now
        if (event.kind == WindowEvent::Kind::Destroyed && event.label == epic_window)
            core.library->epic.sign_in_window_closed();
    });
}

}

void add_commands(Commands& commands)
{
    add_app_commands(commands);
    add_window_commands(commands);
    add_library_commands(commands);
    add_connection_commands(commands);
    add_social_commands(commands);
}

Result<> make_features(Core& core)
{
    core.app = std::make_shared<AppState>();
    core.windows = std::make_shared<Windows>(core);
    core.toasts = std::make_shared<Toasts>(core);
    core.modules = std::make_shared<Modules>(core.data_folder / "modules");
    make_picked_files(core);
    make_api(core);
    TRY(make_library(core));
    load_settings(core);
    make_connection(core);
    make_share(core);
    connect_features(core);

    core.at_sign_out([&core] {
        core.app->rate_prompt.set(std::nullopt);
        // The last step: the pages now see a PC without an account.
        core.emit_changed("app:changed");
        core.emit_changed("library:changed");
    });
    return {};
}

void begin_features(Core& core)
{
    begin_library(core);
    begin_connection(core);
    begin_share(core);
}

}
