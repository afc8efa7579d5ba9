#include "windows/toasts.h"

#include <algorithm>
#include <map>
#include <ranges>

#include <fmt/format.h>

#include "base/kept_record.h"
#include "base/log_file.h"
#include "base/text.h"
#include "platform/desktop.h"
#include "records/clips.h"
#include "windows/places.h"
#include "windows/windows.h"

namespace pexlo {

// How each kind of note behaves.
struct Toasts::Kind {
    std::string label;
    Size size;
    bool takes_clicks = false;
    bool over_every_game = false;    // whatever the person's style says
    const Event<>* update = nullptr; // an open one is told this, in place of a new window
    // Seconds, from the moment its page is drawn. None: whoever showed it takes it away.
    std::uint64_t (*lifetime)(std::uint64_t style_seconds) = nullptr;
};

const Toasts::Kind Toasts::kinds[] = {
    {.label = "toast", .size = {460, 76}, .lifetime = [](std::uint64_t seconds) { return seconds; }},
    {.label = "message-toast",
     .size = {460, 76},
     .takes_clicks = true,
     .update = &events::message_toast_update,
     .lifetime = [](std::uint64_t seconds) { return seconds + 4; }},
    {.label = "clip-toast",
     .size = {400, 104},
     .update = &events::clip_toast_update,
     .lifetime = [](std::uint64_t seconds) { return std::max<std::uint64_t>(seconds, 3) - 1; }},
    {.label = "call-toast", .size = {420, 192}, .takes_clicks = true, .over_every_game = true},
    {.label = "link-toast",
     .size = {400, 104},
     .lifetime = [](std::uint64_t seconds) { return seconds + 5; }},
    {.label = "tray-toast",
     .size = {400, 104},
     .lifetime = [](std::uint64_t seconds) { return seconds + 2; }},
};

namespace {

constexpr auto style_file = "notification-style.json";

// Cards keep a distance of their own.
double room_for(double height)
{
    return std::max(height - 12, 56.0);
}

}

Toasts::Toasts(Core& core) : core_(core)
{
    style.set(load_record<NotificationStyle>(core.data_folder / style_file));
    core.signed_out.listen([this] {
        friend_playing.set(std::nullopt);
        message.set(std::nullopt);
    });
}

void Toasts::keep_style(NotificationStyle chosen)
{
    if (style.exchange(chosen) == chosen)
        return;
    core_.run([this] {
        std::scoped_lock lock(keeping_style_);
        (void)save_record(core_.data_folder / style_file, style.copy());
    });
}

void Toasts::show_friend_playing(FriendPlaying content)
{
    friend_playing.set(std::move(content));
    show(Friend);
}

void Toasts::show_message(MessageToast content)
{
    bool panel = core_.windows->panel_in_front();
    if (panel && !content.community && !content.username.empty())
        return; // it shows the chats itself
    message.set(std::move(content));
    if (panel && !style.copy().over_games)
        show_message_when_clear();
    else
        show(Message);
}

void Toasts::message_was_read(std::string_view username)
{
    if (message_waits_)
        message.with([&](auto& waiting) {
            if (waiting && !waiting->community && waiting->username == username)
                waiting.reset();
        });
}

void Toasts::fit_message(double height)
{
    if (auto note = core_.shell.find(kinds[Message].label)) {
        note->resize({note->place().width, height});
        make_room();
    }
}

// In the order in which they stand, each as near to its own place as the others and the screen's end let it.
void Toasts::make_room()
{
    struct Standing {
        WindowPtr window;
        Rect place;
        double y;
    };
    std::vector<Standing> notes;
    for (int i = 0; i < Places; ++i)
        if (auto window = core_.shell.find(kinds[i].label))
            notes.push_back({window, window->place(), own_places_[i]});
    std::ranges::stable_sort(notes, {}, [](const auto& note) { return note.place.y; });

    auto area = work_area(core_.shell);
    auto free = area.y;
    for (auto& note : notes) {
        note.y = std::max(note.y, free);
        free = note.y + room_for(note.place.height);
    }
    auto end = area.y + area.height;
    for (auto& note : notes | std::views::reverse) {
        auto room = &note == &notes.back() ? note.place.height : room_for(note.place.height);
        end = note.y = std::max(std::min(note.y, end - room), area.y);
        if (note.y != note.place.y)
            note.window->move({note.place.x, note.y});
    }
}

void Toasts::show_clip()
{
    show(Clip);
}

void Toasts::close_clip()
{
    if (auto window = core_.shell.find(kinds[Clip].label)) {
        window->destroy();
        (void)window->visible(); // the answer comes after that
    }
}

void Toasts::show_call()
{
    show(Call);
}

void Toasts::close_call()
{
    core_.shell.post([this] {
        if (auto window = core_.shell.find(kinds[Call].label))
            window->destroy();
    });
}

void Toasts::show_link(std::string_view device_name)
{
    show(Link, "&name=" + url_encode_chars(device_name, 60));
}

void Toasts::show_no_tray()
{
    show(NoTray);
}

// Everything that makes or changes a note happens on the window thread: one after the other. What the desktop
// is asked before may take a while.
void Toasts::show(Place place, std::string page_query)
{
    const auto& kind = kinds[place];
    if (!kind.over_every_game && blocked()) {
        if (place == Message)
            show_message_when_clear();
        return;
    }
    core_.shell.post([this, place, &kind, page_query = std::move(page_query)] {
        // Whoever still watches an earlier one of this kind lets go of the window.
        auto generation = ++generations_[place];
        auto& drawn = drawn_[place]; // a window that is used again may still be loading its page
        Corner corner{style.copy().left, placement.copy()};
        bool belongs_there = std::exchange(corners_[place], corner) == corner;
        if (auto open = core_.shell.find(kind.label); open && kind.update && belongs_there) {
            open->emit(*kind.update);
        } else {
            if (open)
                open->destroy();
            drawn = std::make_shared<std::atomic<bool>>(false);
            if (!open_window(kind, page_query, drawn))
                return;
        }
        core_.run([=, this] { watch(place, generation, drawn); });
    });
}

bool Toasts::open_window(const Kind& kind, const std::string& page_query, Flag drawn)
{
    note(fmt::format("{}: asked for (screen state {}, over games {})", kind.label, screen_state(),
                     style.copy().over_games));
    // Cards are narrower than their window: a dragged one stands at the side that is nearer to the screen's
    // edge.
    std::string side;
    if (auto chosen = placement.copy())
        side = chosen->x < 0.5 ? "&side=left" : "&side=right";
    auto place = position(kind);
    auto opened = core_.shell.open({.label = kind.label,
                                    .page = "index.html?window=" + kind.label + side + page_query,
                                    .size = kind.size,
                                    .position = place,
                                    .resizable = false,
                                    .frame = false,
                                    .shadow = false,
                                    .visible = false,
                                    .focused = false,
                                    .focusable = false,
                                    .on_top = true,
                                    .in_taskbar = false,
                                    .transparent = true,
                                    .on_loaded = [drawn] { *drawn = true; }});
    if (!opened) {
        note(fmt::format("{}: the window could not be made: {}", kind.label, opened.error().message()));
        return false;
    }
    if (!kind.takes_clicks)
        (*opened)->set_click_through(true);
    // Where the others stand by now is theirs: they do not go back to where a note has left.
    for (int i = 0; i < Places; ++i)
        if (auto window = core_.shell.find(kinds[i].label))
            own_places_[i] = window == *opened ? place.y : window->place().y;
    make_room();
    (*opened)->show_without_focus(std::nullopt);
    return true;
}

Point Toasts::position(const Kind& kind) const
{
    constexpr double side_margin = 4, top_margin = 2, lowest = 140;
    auto area = work_area(core_.shell);
    Point place{area.x + area.width - kind.size.width - side_margin, area.y + top_margin};
    if (auto chosen = placement.copy())
        place = {area.x + chosen->x * std::max(area.width - kind.size.width, 0.0),
                 area.y + chosen->y * std::max(area.height - lowest, 0.0)};
    else if (style.copy().left)
        place.x = area.x + side_margin;
    std::map<double, double> taken; // from where down to where
    for (const auto& open : kinds)
        if (auto window = open.label == kind.label ? nullptr : core_.shell.find(open.label)) {
            auto other = window->place();
            place.y += room_for(other.height);
            taken[other.y] = other.y + room_for(other.height);
        }
    // The others stay where they are when one above them has left.
    for (auto [top, bottom] : taken)
        if (place.y < bottom && place.y + room_for(kind.size.height) > top)
            place.y = bottom;
    // Where the screen ends before it does, it goes above them.
    if (auto last = area.y + area.height - kind.size.height; place.y > last) {
        place.y = last;
        for (auto [top, bottom] : taken | std::views::reverse)
            if (place.y < bottom && place.y + room_for(kind.size.height) > top)
                place.y = top - room_for(kind.size.height);
        place.y = std::max(place.y, area.y);
    }
    return place;
}

// Keeps a note above games, and takes it away when its time has passed.
void Toasts::watch(Place place, std::uint64_t generation, Flag drawn)
{
    constexpr Seconds longest_load(25);
    const auto& kind = kinds[place];
    auto started = core_.clock->uptime();
    std::optional<Milliseconds> up;
    while (core_.clock->wait(Milliseconds(400)) && generations_[place] == generation) {
        auto window = core_.shell.find(kind.label);
        if (!window)
            return;
        auto now = core_.clock->uptime();
        if (!up && (*drawn || now - started > longest_load)) {
            up = now;
            note(fmt::format("{}: page up after {} ms (screen state {})", kind.label, (now - started).count(),
                             screen_state()));
        }
        if (!up || !kind.lifetime || now - *up < Seconds(kind.lifetime(style.copy().seconds))) {
            if (!core_.system.desktop->locked())
                window->keep_on_top();
        } else
            core_.shell.post([this, place, generation, window] {
                if (generations_[place] != generation)
                    return; // it shows something new since
                ++generations_[place];
                window->destroy();
            });
    }
}

bool Toasts::blocked() const
{
    return core_.system.desktop->locked() ||
           (!style.copy().over_games && core_.system.desktop->full_screen());
}

// One wait for all the messages that come while a game fills the screen: the last of them is shown.
void Toasts::show_message_when_clear()
{
    if (message_waits_.exchange(true))
        return;
    core_.run([this] {
        constexpr int most = 400; // 20 minutes
        for (int i = 0; i < most && core_.clock->wait(Seconds(3)); ++i) {
            if (blocked() || core_.windows->panel_in_front())
                continue;
            message_waits_ = false;
            if (message.copy()) // its account is still here, and it was not read meanwhile
                show(Message);
            return;
        }
        message_waits_ = false;
    });
}

int Toasts::screen_state() const
{
    constexpr int game_fills_it = 3, takes_notes = 5; // as the diary always wrote them
    return core_.system.desktop->full_screen() ? game_fills_it : takes_notes;
}

// A small diary for the question why a note did not show.
void Toasts::note(std::string_view text) const
{
    append_log_line(core_.data_folder / "notes.log", 128 * 1024, core_.clock->unix_seconds(), text);
}

}
