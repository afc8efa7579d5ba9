/*
 * Keeps what is known of a voice call and of the running games, and shows a small card over the
 * game in front. set_voice() and set_games() store their news and call refresh() only when
 * something changed. refresh() posts place_window(), which reads the settings, voice and games
 * afresh and then opens, moves, hides or destroys the window. voice_card_place() works out the
 * rectangle from its arguments alone.
 */
#include "overlay/voice_card.h"

#include <algorithm>
#include <cmath>

#include "base/argument.h"
#include "base/text.h"
#include "overlay/above_game.h"
#include "overlay/panel_window.h"

namespace pexlo {

namespace {

// An add-on may be the one who tells.
void tidy(VoiceShown& voice)
{
    constexpr std::size_t most_people = 25, longest_address = 500;
    voice.title = std::string(first_chars(voice.title, 80));
    // Invalid people go before the list is cut, so they use up none of the 25 places.
    std::erase_if(voice.people,
                  [](const VoicePerson& person) { return !validate_username(person.username); });
    voice.people.resize(std::min(voice.people.size(), most_people));
    for (auto& person : voice.people) {
        person.name = std::string(first_chars(person.name, 64));
        // An address that is too long is dropped, since a shortened one would point elsewhere.
        if (person.avatarUrl && person.avatarUrl->size() > longest_address)
            person.avatarUrl.reset();
    }
}

}

void VoiceCard::set_voice(const std::string& owner, std::optional<VoiceShown> voice)
{
    if (voice)
        tidy(*voice);
    bool changed = told_.with([&](Told& told) {
        // The owner's news counts if it differs. Another owner takes over by bringing a voice, but
        // its empty news is ignored: once B has replaced A, A's leaving does not clear B's card.
        if (told.owner == owner ? told.voice == voice : !voice)
            return false;
        told = {owner, voice};
        return true;
    });
    if (!changed)
        return;
    for (auto listener : {label, PanelWindow::label})
        if (auto window = core_.shell.find(listener))
            window->emit(events::overlay_voice, voice);
    refresh();
}

void VoiceCard::set_games(const std::vector<ProcessId>& games)
{
    if (games_.exchange(games) != games)
        refresh();
}

void VoiceCard::refresh()
{
    core_.shell.post([this] { place_window(); });
}

void VoiceCard::place_window()
{
    auto settings = settings_.copy();
    auto shown = voice();
    auto games = games_.copy();
    auto window = core_.shell.find(label);
    if (!settings.enabled || !settings.voice || !shown || games.empty()) {
        // No value means that the card is not on show, so the next placing cannot be skipped as
        // unchanged.
        shown_at_.reset();
        if (window)
            window->destroy();
        return;
    }

    auto front = core_.system.desktop->front_window();
    bool in_game = front && std::ranges::find(games, front->process) != games.end();
    if (!in_game) {
        if (std::exchange(shown_at_, std::nullopt) && window)
            window->hide();
        return;
    }

    auto place = voice_card_place(settings, shown->people.size(), monitor_of(core_.shell, front));
    if (!window) {
        auto options = above_game(label, "Pexlo voice", place);
        options.focused = options.focusable = false;
        if (!(window = core_.shell.open(std::move(options)).value_or(nullptr)))
            return;
        window->set_click_through(true);
        // A new window has not been shown yet, so a remembered place must not suppress the first
        // show.
        shown_at_.reset();
    }
    // Refreshes that leave the rectangle as it was do not touch the window.
    if (std::exchange(shown_at_, place) != place) {
        window->resize({place.width, place.height});
        window->show_without_focus(place);
    }
}

Rect voice_card_place(const OverlaySettings& settings, std::size_t people, Rect monitor)
{
    constexpr double margin = 12, row = 40;
    double factor = settings.size == "small" ? 0.85 : settings.size == "large" ? 1.2 : 1;
    double rows = std::clamp(static_cast<double>(people), 1.0, 10.6); // ten, and a line that counts the rest
    double width = std::round((settings.names ? 236 : 64) * factor);
    // Three people with names at normal size: 3 * 40 + 30 + 20 = 170 high and 236 wide. The cap at
    // the monitor's height keeps free_down from going negative.
    double height =
        std::min(std::round((rows * row + (settings.names ? 30 : 0) + 20) * factor), monitor.height);
    double free_across = std::max(monitor.width - width, 0.0), free_down = monitor.height - height;

    // On a 1920 by 1080 monitor that card on the right gets x = 1684 - 12 = 1672 and y = 129. A
    // voiceAt of 1 and 0.5 gives 1684 and 455 instead: it holds shares of the free space and
    // replaces both side and place.
    Point at{settings.side == "right" ? free_across - margin : margin, std::trunc(monitor.height * 0.12)};
    if (settings.voiceAt)
        at = {std::round(free_across * (*settings.voiceAt)[0]),
              std::round(free_down * (*settings.voiceAt)[1])};
    else if (settings.place == "middle")
        at.y = std::trunc(free_down / 2);
    else if (settings.place == "bottom")
        at.y = std::max(std::trunc(monitor.height * 0.86) - height, 0.0);
    return {monitor.x + at.x, monitor.y + at.y, width, height};
}

}
