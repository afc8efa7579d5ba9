// The program's windows. Each has a fixed label and shows one view of the page; the functions here open it,
// or bring it to the front when it is open already.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/core.h"
#include "shell/shell.h"

namespace pexlo {

class Windows {
public:
    explicit Windows(Core& core) : core_(core) {}

    void show_main();
    Result<> open_chat(std::string_view username, std::string_view name);
    // `start` is "answer", "voice" or "share": how the page begins.
    Result<> open_call(std::string_view username, std::string_view name, std::string_view start);

    // Small panels that do not take the keyboard from a game.
    void show_vault_fill(std::optional<Rect> beside); // an area in the screen's own pixels
    void show_sdk_consent();
    void show_rate();
    void close(std::string_view label);

    // Where the person looks.
    bool main_in_front() const;
    bool chat_in_front(std::string_view username) const;
    void ask_for_attention_in_chat(std::string_view username);

    // Tells the window's page whether anybody can see it, and lets a page that nobody needs rest. To be
    // called when a window's background work begins or ends; changes of the window itself are noticed.
    void refresh_seen(std::string_view label);
    // A hidden window's page goes on while one of these says so: it carries a call, a shared screen.
    void at_work(std::function<bool(std::string_view label)> question)
    {
        work_.lock()->push_back(std::move(question));
    }
    // The main window's page has something going on (voice): closing the window only hides it.
    void keep_main_alive(bool on);
    bool main_kept_alive() const { return main_kept_alive_; }

    // Whoever must know what happens to windows adds a step when it is made. Steps run on the window thread.
    using EventStep = std::function<void(const WindowEvent&)>;
    void at_event(EventStep step) { event_steps_.lock()->push_back(std::move(step)); }
    void handle(WindowEvent& event);

private:
    Result<WindowPtr> open(WindowOptions options);
    void show_panel(WindowOptions options);
    void close_requested(WindowEvent& event);
    bool works_hidden(std::string_view label);

    Core& core_;
    std::atomic<bool> main_was_open_ = false, main_kept_alive_ = false;
    Guarded<std::map<std::string, bool, std::less<>>> seen_, active_; // as last told, by label
    Guarded<std::vector<std::function<bool(std::string_view)>>> work_;
    Guarded<std::vector<EventStep>> event_steps_;
};

// How the commands begin that only the main window's page may call; rejected(403) for any other.
Result<> require_main_window(const WindowPtr& window);

}
