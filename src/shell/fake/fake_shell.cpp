/*
 * Keeps windows, channels and emitted events in memory, so that a test can read back what a
 * feature did. A window stays in the shell's map under its label from open until destroy. What a
 * window or the shell emits passes through note into one list, in the order of arrival. The
 * handlers a test sets run on the calling thread, outside the locks taken here, so they may call
 * back into the shell.
 */
#include "shell/fake/fake_shell.h"

#include <algorithm>

namespace pexlo {

// A window that starts hidden has no focus, even when its options ask for it.
FakeWindow::FakeWindow(FakeShell& shell, WindowOptions given)
    : options(std::move(given))
    , area{0, 0, options.size.width, options.size.height}
    , is_visible(options.visible)
    , has_focus(options.visible && options.focused)
    , shell_(shell)
{
    if (options.position)
        move(*options.position);
}

void FakeWindow::close()
{
    // The handler gets the event by reference: if it sets prevent_close, the window stays open.
    // Without a handler the window is destroyed.
    WindowEvent event{WindowEvent::Kind::CloseRequested, label(), {}, {}};
    if (shell_.on_window_event)
        shell_.on_window_event(event);
    if (!event.prevent_close)
        destroy();
}

void FakeWindow::destroy()
{
    auto name = label();
    {
        std::scoped_lock lock(shell_.mutex_);
        // Only the call that removes the label goes on, so destroying a window twice sends one
        // Destroyed event.
        if (shell_.windows_.erase(name) == 0)
            return;
    }
    WindowEvent event{WindowEvent::Kind::Destroyed, name, {}, {}};
    if (shell_.on_window_event)
        shell_.on_window_event(event);
}

void FakeWindow::focus()
{
    has_focus = true;
    WindowEvent event{WindowEvent::Kind::Focused, label(), {}, {}};
    if (shell_.on_window_event)
        shell_.on_window_event(event);
}

void FakeWindow::show_without_focus(std::optional<Rect> place)
{
    if (place)
        area = *place;
    is_visible = true;
}

void FakeWindow::set_listening(std::string event, bool on)
{
    if (on)
        listening.insert(std::move(event));
    else
        listening.erase(event);
}

void FakeWindow::emit_json(std::string_view event, std::string_view payload)
{
    shell_.note({std::string(event), std::string(payload), label()});
}

Result<WindowPtr> FakeShell::open(WindowOptions options)
{
    std::scoped_lock lock(mutex_);
    // Copied first, because the options are moved into the window before the label serves as its
    // key.
    auto label = options.label;
    if (windows_.contains(label))
        return said("That window is open already.");
    auto window = std::make_shared<FakeWindow>(*this, std::move(options));
    windows_[label] = window;
    return window;
}

WindowPtr FakeShell::find(std::string_view label) const
{
    return window(label);
}

std::shared_ptr<FakeWindow> FakeShell::window(std::string_view label) const
{
    std::scoped_lock lock(mutex_);
    auto found = windows_.find(label);
    return found == windows_.end() ? nullptr : found->second;
}

std::vector<WindowPtr> FakeShell::windows() const
{
    std::scoped_lock lock(mutex_);
    std::vector<WindowPtr> all;
    for (const auto& [label, window] : windows_)
        all.push_back(window);
    return all;
}

void FakeShell::emit_json(std::string_view event, std::string_view payload)
{
    note({std::string(event), std::string(payload), ""});
}

std::shared_ptr<Channel> FakeShell::channel(const WindowPtr&, std::string_view text)
{
    if (!text.starts_with("__CHANNEL__:"))
        return nullptr;
    std::scoped_lock lock(mutex_);
    // The first use of a text makes its channel; the same text later gives the same one, whichever
    // window names it.
    auto& channel = channels[std::string(text)];
    if (!channel)
        channel = std::make_shared<FakeChannel>();
    return channel;
}

std::vector<SentEvent> FakeShell::take_events()
{
    std::scoped_lock lock(mutex_);
    return std::exchange(events_, {});
}

std::size_t FakeShell::count(std::string_view event) const
{
    std::scoped_lock lock(mutex_);
    return static_cast<std::size_t>(std::ranges::count(events_, event, &SentEvent::name));
}

void FakeShell::note(SentEvent event)
{
    // The event is not in the list yet: a handler that calls count does not find it included.
    if (on_sending)
        on_sending(event);
    std::scoped_lock lock(mutex_);
    events_.push_back(std::move(event));
}

}
