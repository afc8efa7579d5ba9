// A shell without windows: features are tested against it. It notes what it is told and lets a test act as
// the person and the page.
#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "shell/channel.h"
#include "shell/shell.h"

namespace pexlo {

// Two events are equal when name, payload and window all match, so a test can compare whole lists.
// The payload is compared as text: other spacing in the JSON makes another event.
struct SentEvent {
    std::string name, payload; // JSON
    std::string window;        // empty: to all
    bool operator==(const SentEvent&) const = default;
};

class FakeShell;

// Holds its state in plain public fields that the overrides set and a test may read or change.
// They have no lock of their own.
class FakeWindow final : public Window {
public:
    FakeWindow(FakeShell& shell, WindowOptions options);

    std::string label() const override { return options.label; }
    void close() override;
    void destroy() override;
    void show() override { is_visible = true; }
    void hide() override { is_visible = false; }
    void minimize() override { is_minimized = true; }
    void restore() override { is_minimized = false; }
    void set_maximized(bool on) override { is_maximized = on; }
    void set_full_screen(bool on) override { is_full_screen = on; }
    void focus() override;
    void move(Point position) override { area.x = position.x, area.y = position.y; }
    void resize(Size size) override { area.width = size.width, area.height = size.height; }
    void set_click_through(bool on) override { click_through = on; }
    void ask_for_attention() override { ++attention_asked; }
    void start_dragging() override { ++drags; }
    void start_resizing(ResizeEdge) override { ++drags; }
    void show_without_focus(std::optional<Rect> place) override;
    void keep_on_top() override { ++raised; }
    bool visible() const override { return is_visible; }
    bool minimized() const override { return is_minimized; }
    bool maximized() const override { return is_maximized; }
    bool full_screen() const override { return is_full_screen; }
    bool focused() const override { return has_focus; }
    Rect place() const override { return area; }
    void set_zoom(double factor) override { zoom = factor; }
    void set_page_active(bool on) override { page_active = on; }
    void set_listening(std::string event, bool on) override;
    void emit_json(std::string_view event, std::string_view payload) override;

    // Must stay ahead of the fields below: the constructor moves the given options in here, then
    // reads size and visibility from it.
    WindowOptions options;
    Rect area;
    bool is_visible, is_minimized = false, is_maximized = false, is_full_screen = false, has_focus = false;
    bool click_through = false, page_active = true;
    int attention_asked = 0, drags = 0, raised = 0;
    double zoom = 1;
    // Only a record for the test: emit_json notes an event whether or not its name is in here.
    std::set<std::string> listening;

private:
    // A reference, so a window that a test still holds must not be closed, destroyed, focused or
    // sent events once the shell is gone.
    FakeShell& shell_;
};

// Its page takes nothing until the test says so.
class FakeChannel final : public Channel {
public:
    // Guarded because a channel may be sent to from any thread.
    Guarded<std::vector<std::string>> messages;

private:
    // Text and bytes land in the same list, without a mark of which they were.
    void deliver(std::string message, bool) override { messages.lock()->push_back(std::move(message)); }
};

// Stands in for the window system: posted work runs inside post, and exit only stores its code.
class FakeShell final : public Shell {
public:
    Result<WindowPtr> open(WindowOptions options) override;
    WindowPtr find(std::string_view label) const override;
    std::vector<WindowPtr> windows() const override;
    std::vector<Monitor> monitors() const override { return {monitor, second_monitor}; }
    void emit_json(std::string_view event, std::string_view payload) override;
    std::shared_ptr<Channel> channel(const WindowPtr&, std::string_view text) override;
    void set_tray(Tray tray) override { this->tray = std::move(tray); }
    // At once, on the calling thread; one after the other, as on a window thread.
    void post(std::function<void()> work) override
    {
        // Recursive, so that work may post more work. If A posts B, B runs to its end inside A,
        // before the rest of A; work from another thread waits until A is done.
        std::scoped_lock lock(posting_);
        work();
    }
    bool on_window_thread() const override { return true; }
    void exit(int code) override { exit_code = code; }

    std::shared_ptr<FakeWindow> window(std::string_view label) const;
    // Events sent so far, and forgets them.
    std::vector<SentEvent> take_events();
    // How often an event was sent since the events were last taken.
    std::size_t count(std::string_view event) const;
    // Both forms of emit_json end here; the shell's own leaves the window empty.
    void note(SentEvent event);

    std::function<void(WindowEvent&)> on_window_event;
    std::function<void(const SentEvent&)> on_sending; // before the event is noted
    Monitor monitor{{0, 0, 1920, 1080}, {0, 0, 1920, 1040}, 1, true};
    // Begins at x = 1920, where the first one ends, so a window moved to x = 2000, y = 100 lies on
    // this one.
    Monitor second_monitor{{1920, 0, 1920, 1080}, {1920, 0, 1920, 1080}};
    std::optional<Tray> tray;
    std::optional<int> exit_code;
    // By the whole text the page sent, prefix included.
    std::map<std::string, std::shared_ptr<FakeChannel>, std::less<>> channels;

private:
    friend class FakeWindow;
    std::recursive_mutex posting_;
    // Guards the windows and events below, and the lookup in channels. Mutable, so that const
    // methods can lock it.
    mutable std::recursive_mutex mutex_;
    std::map<std::string, std::shared_ptr<FakeWindow>, std::less<>> windows_;
    std::vector<SentEvent> events_;
};

}
