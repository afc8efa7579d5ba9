// Small notes near a top corner of the screen, above games too. They never take the keyboard and go by
// themselves.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "core/core.h"
#include "records/chat.h"
#include "records/people.h"
#include "shell/shell.h"

namespace pexlo {

struct NotificationStyle {
    std::uint64_t seconds = 6; // how long a note stays
    bool left = false;         // in the left corner
    bool over_games = true;    // also while a game fills the screen
    RECORD(NotificationStyle, seconds, left, over_games)
};

class Toasts {
public:
    explicit Toasts(Core& core);

    void show_friend_playing(FriendPlaying content);
    void show_message(MessageToast content); // waits until the screen is free for it
    void message_was_read(std::string_view username);
    void fit_message(double height); // on the window thread
    void show_clip();
    void close_clip(); // it is off the screen when this returns
    void show_call();
    void close_call();
    void show_link(std::string_view device_name);
    void show_no_tray();

    // It belongs to the PC and lasts: only the main page tells it, and that may never be opened in a run.
    void keep_style(NotificationStyle chosen);

    // A game fills the screen, and the person wants nothing above it; or the screen is locked.
    bool blocked() const;

    // What the notes' pages ask for.
    Guarded<std::optional<FriendPlaying>> friend_playing;
    Guarded<std::optional<MessageToast>> message;

    Guarded<NotificationStyle> style;
    // In place of a corner: 0 is the left or top end of the free space, 1 the other end.
    Guarded<std::optional<Point>> placement;

private:
    struct Kind;
    enum Place { Friend, Message, Clip, Call, Link, NoTray, Places };
    static const Kind kinds[];

    using Flag = std::shared_ptr<std::atomic<bool>>;
    using Corner = std::pair<bool, std::optional<Point>>; // the style's side, and the placement

    void show(Place place, std::string page_query = "");
    bool open_window(const Kind& kind, const std::string& page_query, Flag drawn);
    Point position(const Kind& kind) const;
    void make_room();
    void watch(Place place, std::uint64_t generation, Flag drawn);
    void show_message_when_clear();
    int screen_state() const; // for the diary
    void note(std::string_view text) const;

    Core& core_;
    std::array<std::atomic<std::uint64_t>, Places>
        generations_{}; // which showing of each kind is the present one
    // Only the window thread touches these three.
    std::array<double, Places> own_places_{}; // how far down each stands while none needs the room
    std::array<Flag, Places> drawn_;
    std::array<Corner, Places> corners_; // as they were chosen when a note of that kind was shown last
    std::mutex keeping_style_;
    std::atomic<bool> message_waits_ = false;
};

}
