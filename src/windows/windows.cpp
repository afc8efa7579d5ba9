/*
 * Opens, finds and closes the program's windows, each known by its label, and follows their
 * events. Windows a person works in go through open, which brings an existing one to the front;
 * small panels go through show_panel, which leaves the focus alone. Events arrive in handle, which
 * updates the state kept by label and then passes them on to other listeners. From visibility and
 * registered work, refresh_seen derives what a page is told and whether it stays active.
 */
#include "windows/windows.h"

#include <algorithm>

#include "base/argument.h"
#include "core/app_state.h"
#include "windows/places.h"
#include "windows/toasts.h"
#include "windows/tray.h"

namespace pexlo {

namespace {

constexpr auto dark = "#070908";

// What the main window shows first is on its way while its page still loads.
constexpr auto first_questions =
    R"js(pexloNative.askAhead({ app_state: "app:changed", library_local: "library:changed" });)js";

// Shared by open_call and prepare_call, so that both mean the same label and the prepared window
// is the one found later.
WindowOptions call_window(Shell& shell, std::string_view username, std::string_view name,
                          std::string_view start)
{
    Size size{880, 560};
    return {.label = call_window_label(username),
            .page = "index.html?window=call&u=" + std::string(username) + "&start=" + std::string(start),
            .title = std::string(name) + " - Pexlo call",
            .size = size,
            .smallest_size = Size{600, 420},
            .position = centred(shell, size),
            .frame = false,
            .background = dark};
}

// Windows that a person works in: main, chats and calls.
bool is_workplace(std::string_view label)
{
    // The note "call-toast" is not among them, as is_call_window leaves it out.
    return label == "main" || label.starts_with("chat-") || is_call_window(label);
}

// What these windows show is not for the next account's eyes, nor to be answered in its name.
void forget_account(Core& core)
{
    // The contents go at once, the windows when the window thread gets to them. The main window
    // and calls are not closed here.
    core.app->rate_prompt.set(std::nullopt);
    core.app->pending_open.set(std::nullopt);
    core.shell.post([&core] {
        for (const auto& window : core.shell.windows())
            if (auto label = window->label();
                label.starts_with("chat-") || label == "rate" || label == "toast" || label == "message-toast")
                window->destroy();
    });
}

}

// The exchange happens on each call, so any main window made after the first one gets the quick
// page. If the window exists, the options go unused and it only comes to the front.
void Windows::show_main()
{
    // At its start the program is on the window thread already: the page then loads while everything else
    // begins.
    if (!core_.shell.on_window_thread())
        return core_.shell.post([this] { show_main(); });
    (void)open({.label = "main",
                .page = main_was_open_.exchange(true) ? "index.html?quick=1" : "index.html",
                .size = {1180, 760},
                .smallest_size = Size{900, 600},
                .frame = false,
                .background = dark,
                .shows_loading = true,
                .first_script = first_questions});
    refresh_seen("main");
}

Result<> Windows::open_chat(std::string_view username, std::string_view name)
{
    // Comes first because the name goes into both the label and the page's address as it is.
    TRY(validate_username(username));
    Size size{400, 600};
    // Each new chat is offset by 28 pixels for every one that is open: with two open it gets 56,
    // with six it starts again at 0.
    auto open_chats = std::ranges::count_if(
        core_.shell.windows(), [](const auto& window) { return window->label().starts_with("chat-"); });
    TRY(open({.label = "chat-" + std::string(username),
              .page = "index.html?window=chat&u=" + std::string(username),
              .title = std::string(name) + " - Pexlo",
              .size = size,
              .smallest_size = Size{320, 400},
              .position = centred(core_.shell, size, 28.0 * static_cast<double>(open_chats % 6)),
              .frame = false,
              .background = dark}));
    return {};
}

Result<> Windows::open_call(std::string_view username, std::string_view name, std::string_view start)
{
    TRY(validate_username(username));
    // The word goes into the page's address, so only these three pass.
    if (start != "answer" && start != "voice" && start != "share")
        return rejected(400);
    TRY(open(call_window(core_.shell, username, name, start)));
    return {};
}

// Makes the call's window hidden and ahead of time; open_call then finds it by its label and
// brings it to the front. It asks the shell directly, since open would show a window that is
// already there.
void Windows::prepare_call(std::string_view username, std::string_view name)
{
    auto options = call_window(core_.shell, username, name, "answer");
    options.visible = false;
    (void)core_.shell.open(std::move(options)); // one that is there already will do
}

void Windows::drop_prepared_call(std::string_view username)
{
    // A visible one is in use by then and stays.
    if (auto window = core_.shell.find(call_window_label(username)); window && !window->visible())
        window->destroy();
}

void Windows::show_vault_fill(std::optional<Rect> beside_area)
{
    core_.shell.post([this, beside_area] {
        Size size{380, 264};
        show_panel({.label = "vault-fill", .size = size, .position = beside(core_.shell, beside_area, size)});
    });
}

void Windows::show_sdk_consent()
{
    core_.shell.post([this] {
        Size size{440, 360};
        show_panel({.label = "sdk-consent",
                    .size = size,
                    .position = bottom_right(core_.shell, size),
                    .focusable = false});
    });
}

// A prompt that is still set means that the last question is open. It is cleared when the window
// "rate" is destroyed, or at sign-out.
bool Windows::may_ask_for_rating() const
{
    return !core_.app->rate_prompt.copy() && !core_.toasts->blocked();
}

void Windows::ask_for_rating(RatePrompt prompt)
{
    // Set before the window is made, so that it is there by the time the page loads, and
    // may_ask_for_rating says no from here on.
    core_.app->rate_prompt.set(std::move(prompt));
    core_.shell.post([this] {
        Size size{420, 380};
        show_panel(
            {.label = "rate", .size = size, .position = bottom_right(core_.shell, size), .focusable = false});
    });
}

void Windows::close(std::string_view label)
{
    if (auto window = core_.shell.find(label))
        window->close();
}

bool Windows::main_in_front() const
{
    auto window = core_.shell.find("main");
    return window && window->visible() && window->focused() && !window->minimized();
}

// Toasts asks this before it shows a message, and again while one waits.
bool Windows::panel_in_front() const
{
    auto window = core_.shell.find("overlay");
    return window && window->visible() && window->focused();
}

bool Windows::chat_in_front(std::string_view username) const
{
    auto window = core_.shell.find("chat-" + std::string(username));
    return window && window->focused() && !window->minimized();
}

void Windows::ask_for_attention_in_chat(std::string_view username)
{
    if (auto window = core_.shell.find("chat-" + std::string(username)))
        window->ask_for_attention();
}

void Windows::refresh_seen(std::string_view label)
{
    // Read where it is applied: of two changes at once the later one stays.
    core_.shell.post([this, label = std::string(label)] {
        auto window = core_.shell.find(label);
        if (!window)
            return;
        bool seen = window->visible() && !window->minimized();
        // A hidden window with registered work keeps its page active, though it is told that it is
        // not seen.
        bool active = seen || works_hidden(label);
        // Stores the value and says whether it is news. A label without an entry counts as
        // changed, so a first false is told too, while a second false is not.
        auto changes = [&](auto& told, bool value) {
            return told.with([&](auto& values) {
                auto [entry, is_new] = values.emplace(label, value);
                return is_new || std::exchange(entry->second, value) != value;
            });
        };
        if (changes(seen_, seen))
            window->emit(events::module_seen, seen);
        if (changes(active_, active))
            window->set_page_active(active);
    });
}

// One window may have several kinds of work. Its page stays active until the last entry is gone,
// even if the window is hidden.
void Windows::set_at_work(std::string_view label, std::string_view work, bool on)
{
    std::pair<std::string, std::string> entry(label, work);
    if (on)
        work_.lock()->insert(entry);
    else
        work_.lock()->erase(entry);
    refresh_seen(label);
}

// While this is on, closing the main window only hides it, see close_requested.
void Windows::keep_main_alive(bool on)
{
    main_kept_alive_ = on;
    refresh_seen("main");
}

void Windows::handle(WindowEvent& event)
{
    using Kind = WindowEvent::Kind;
    switch (event.kind) {
    case Kind::CloseRequested:
        close_requested(event);
        break;
    case Kind::Destroyed:
        // A later window may have the same label. With the old entry left, refresh_seen could take
        // its state for told and not pass it on to the new page.
        active_.lock()->erase(event.label);
        std::erase_if(*work_.lock(), [&](const auto& work) { return work.first == event.label; });
        if (event.label == "rate")
            core_.app->rate_prompt.set(std::nullopt); // closed without an answer: not now
        break;
    case Kind::Resized: // minimizing and restoring too
    case Kind::Focused:
    case Kind::Unfocused:
        if (is_workplace(event.label))
            refresh_seen(event.label);
        break;
    default:
        break;
    }
    // Last, because close_requested may have set prevent_close, which the listener in tray.cpp
    // reads.
    happened.emit(event);
}

Result<WindowPtr> Windows::open(WindowOptions options)
{
    // Copied, since the options are moved away before the second search needs the label.
    auto label = options.label;
    auto window = core_.shell.find(label);
    if (!window) {
        // The options count only for a new window, which is returned as it was opened. An error is
        // returned only if the second search finds nothing either.
        auto opened = core_.shell.open(std::move(options));
        // Another thread may have opened it meanwhile.
        if (opened || !(window = core_.shell.find(label)))
            return opened;
    }
    bring_to_front(*window);
    return window;
}

// Fills in what all panels share; the caller gives label, size, position and whether it can take
// the focus. A panel that is already open keeps its place, as the options are then unused.
void Windows::show_panel(WindowOptions options)
{
    auto window = core_.shell.find(options.label);
    if (!window) {
        options.page = "index.html?window=" + options.label;
        // Made hidden and unfocused, then shown by the last line, so that it does not take the
        // keyboard from what the person is doing.
        options.resizable = options.frame = options.visible = options.focused = options.in_taskbar = false;
        options.on_top = true;
        options.background = dark;
        auto opened = core_.shell.open(std::move(options));
        if (!opened)
            return;
        window = *opened;
    }
    window->show_without_focus(std::nullopt);
}

// Closing the main window has three outcomes: kept alive it is hidden, with closeToTray it closes
// and the program goes on, otherwise the program ends.
void Windows::close_requested(WindowEvent& event)
{
    if (event.label != "main")
        return;
    if (main_kept_alive_) {
        event.prevent_close = true;
        core_.shell.find("main")->hide();
        refresh_seen("main");
    } else if (!core_.app->settings.copy().closeToTray) {
        core_.shell.exit(0);
    }
}

bool Windows::works_hidden(std::string_view label)
{
    return std::ranges::any_of(work_.copy(), [&](const auto& work) { return work.first == label; });
}

// Toasts empties its contents at sign-out through a listener of its own; the one added here closes
// the windows that showed them.
void make_windows(Core& core)
{
    core.windows = std::make_shared<Windows>(core);
    core.toasts = std::make_shared<Toasts>(core);
    core.app->playing_changed.listen([&core] { refresh_tray(core); });
    core.signed_out.listen([&core] { forget_account(core); });
}

void bring_to_front(Window& window)
{
    // Restored first, so that the focus goes to a window that is no longer minimized.
    window.restore();
    window.show();
    window.focus();
}

std::string call_window_label(std::string_view username)
{
    // The plain form for this name would be "call-toast", the label of the note for an incoming
    // call.
    return username == "toast" ? "call-with-toast" : "call-" + std::string(username);
}

bool is_call_window(std::string_view label)
{
    return label.starts_with("call-") && label != "call-toast";
}

// For requests that only the main window may make; any other gets 403. The pointer must not be
// null.
Result<> require_main_window(const WindowPtr& window)
{
    if (window->label() != "main")
        return rejected(403);
    return {};
}

}
