/*
 * Finds the monitor that a game's window is on and prepares the options for a window that is laid
 * over it.
 */
#include "overlay/above_game.h"

#include "windows/places.h"

namespace pexlo {

Rect monitor_of(const Shell& shell, const std::optional<FrontWindow>& window)
{
    // Without a window this stays empty, and `monitor_under` chooses the monitor.
    auto place = window.transform([](const FrontWindow& window) {
        auto [x, y, width, height] = window.area;
        return Rect(x, y, width, height);
    });
    return monitor_under(shell, place).area;
}

WindowOptions above_game(std::string_view label, std::string title, Rect place)
{
    // The label also goes into the page's address, so one index.html can serve every such window.
    return {.label = std::string(label),
            .page = "index.html?window=" + std::string(label),
            .title = std::move(title),
            .size = {place.width, place.height},
            .position = Point{place.x, place.y},
            .resizable = false,
            .frame = false,
            .shadow = false,
            .visible = false,
            .on_top = true,
            .in_taskbar = false,
            .transparent = true};
}

}
