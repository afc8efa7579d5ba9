// The program's windows. Each has a fixed label and shows one view of the page; the functions here open it,
// or bring it to the front when it is open already.
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/core.h"
#include "records/games.h"
#include "shell/shell.h"

namespace pexlo {

class Windows {
public:
    explicit Windows(Core& core) : core_(core) {}

    void show_main();
    Result<> open_chat(std::string_view username, std::string_view name);
    // `start` is "answer", "voice" or "share": how the page begins.
    Result<> open_call(std::string_view username, std::string_view name, std::string_view start);
    // The window that answering would open, unseen: loading its page takes longer than connecting. It stays
    // until `open_call` shows it or it is dropped. Both are for the window thread.
    void prepare_call(std::string_view username, std::string_view name);
    void drop_prepared_call(std::string_view username);

    // Small panels that do not take the keyboard from a game.
    void show_vault_fill(std::optional<Rect> beside); // an area in the screen's own pixels
    void show_sdk_consent();
    void ask_for_rating(RatePrompt prompt);
    // False while a question is open already, or while a game fills the screen and nothing may appear above
    // it.
    bool may_ask_for_rating() const;
    void close(std::string_view label);

    // An event for the main window's page alone. Without that window nobody hears it.
    template <class Payload, class... Given>
    void tell_main(const Event<Payload>& event, const Given&... payload)
    {
        if (auto window = core_.shell.find("main"))
            window->emit(event, payload...);
    }

    // Where the person looks.
    bool main_in_front() const;
    bool chat_in_front(std::string_view username) const;
    bool panel_in_front() const; // the one over a game, which shows all chats
    void ask_for_attention_in_chat(std::string_view username);

    // Tells the window's page whether anybody can see it, and lets a page that nobody needs rest. Changes of
    // the window itself and of its work are noticed.
    void refresh_seen(std::string_view label);
    // A hidden window's page goes on while it has some work: "call", "share". The work ends with the window.
    void set_at_work(std::string_view label, std::string_view work, bool on);
    // The main window's page has something going on (voice): closing the window only hides it.
    void keep_main_alive(bool on);
    bool main_kept_alive() const { return main_kept_alive_; }

    Signal<const WindowEvent&> happened; // on the window thread
    void handle(WindowEvent& event);

private:
    Result<WindowPtr> open(WindowOptions options);
    void show_panel(WindowOptions options);
    void close_requested(WindowEvent& event);
    bool works_hidden(std::string_view label);

    Core& core_;
    std::atomic<bool> main_was_open_ = false, main_kept_alive_ = false;
    Guarded<std::map<std::string, bool, std::less<>>> seen_, active_; // as last told, by label
    Guarded<std::set<std::pair<std::string, std::string>>> work_;     // label and work
};

void make_windows(Core& core); // the notes and the tray too

void bring_to_front(Window& window);

// "call-kora". The note about an incoming call, "call-toast", is nobody's window, whatever they are called.
std::string call_window_label(std::string_view username);
bool is_call_window(std::string_view label);

// How the commands begin that only the main window's page may call; rejected(403) for any other.
Result<> require_main_window(const WindowPtr& window);

}
