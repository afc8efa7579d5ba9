#include "overlay/above_game.h"

namespace pexlo {

namespace {

// A monitor's corner is the same in both kinds of pixels; only its size is scaled.
bool holds_centre(const Monitor& monitor, const FrontWindow::Area& window)
{
    double x = window.x + window.width / 2 - monitor.area.x,
           y = window.y + window.height / 2 - monitor.area.y;
    return x >= 0 && y >= 0 && x < monitor.area.width * monitor.scale &&
           y < monitor.area.height * monitor.scale;
}

}

std::optional<Rect> monitor_of(const Shell& shell, const std::optional<FrontWindow>& window)
{
    std::optional<Rect> main;
    for (const auto& monitor : shell.monitors()) {
        if (window && holds_centre(monitor, window->area))
            return monitor.area;
        if (monitor.primary)
            main = monitor.area;
    }
    return main;
}

WindowOptions above_game(std::string_view label, std::string title, Rect place)
{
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
