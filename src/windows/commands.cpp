/*
 * Registers the commands by which pages steer their windows and the notes that pop up. Handlers
 * that act on the calling window get it as a WindowPtr; the others reach the windows or toasts
 * through Core. Arguments are checked or brought into range here before they are passed on, and a
 * refusal comes back as a Result.
 */
#include "windows/commands.h"

#include <algorithm>

#include "base/time.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// The buttons that a page draws for its own window.
Result<> window_control(const WindowPtr& window, std::string action)
{
    // maximize and fullscreen are switches, so a second call undoes the first. An unknown word
    // gets 400 and changes nothing.
    if (action == "close")
        window->close();
    else if (action == "show")
        bring_to_front(*window);
    else if (action == "minimize")
        window->minimize();
    else if (action == "maximize")
        window->set_maximized(!window->maximized());
    else if (action == "fullscreen")
        window->set_full_screen(!window->full_screen());
    else
        return rejected(400);
    return {};
}

Result<> window_keep_alive(Core& core, const WindowPtr& window, bool on)
{
    TRY(require_main_window(window));
    core.windows->keep_main_alive(on);
    return {};
}

void window_show(Core& core)
{
    core.windows->show_main();
}

void notification_style_set(Core& core, std::uint64_t seconds, bool left, std::optional<bool> over_games)
{
    // 0 seconds become 3 and 90 become 30. A page that leaves over_games out gets true.
    core.toasts->keep_style({std::clamp<std::uint64_t>(seconds, 3, 30), left, over_games.value_or(true)});
}

void notification_test(Core& core, std::string kind)
{
    // Any kind but "message" shows the friend's note, with made-up content that starts now.
    if (kind == "message")
        core.toasts->show_message({.username = "kora",
                                   .displayName = "Kora",
                                   .text = "This is how a message looks when it comes in. The note stays a "
                                           "few seconds and goes by itself."});
    else
        core.toasts->show_friend_playing({.username = "kora",
                                          .displayName = "Kora",
                                          .game = {.title = "Hades II"},
                                          .startedAt = unix_to_rfc3339_utc(core.clock->unix_seconds())});
}

std::optional<FriendPlaying> toast_payload(Core& core)
{
    // A copy, or none when there is nothing to show.
    return core.toasts->friend_playing.copy();
}

std::optional<MessageToast> message_toast_payload(Core& core)
{
    return core.toasts->message.copy();
}

// The note's page has measured its text. Once its card is gone, nobody means the window with a click.
Result<> message_toast_size(Core& core, const WindowPtr& window, double height, std::optional<bool> gone)
{
    // Written as a negated range so that NaN, which fails every comparison, is refused too.
    if (window->label() != "message-toast" || !(height >= 60 && height <= 320))
        return rejected(400);
    core.toasts->fit_message(height);
    // Without gone the window takes clicks again.
    window->set_click_through(gone.value_or(false));
    return {};
}

}

void add_window_commands(Commands& commands)
{
    commands.add("window_control", window_control);
    commands.add("window_keep_alive", window_keep_alive);
    commands.add("window_show", window_show);
    commands.add("notification_style_set", notification_style_set);
    commands.add("notification_test", notification_test);
    commands.add("toast_payload", toast_payload);
    commands.add("message_toast_payload", message_toast_payload);
    commands.add("message_toast_size", message_toast_size);
}

}
