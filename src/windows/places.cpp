/*
 * Works out where windows go on one or more monitors. monitor_under picks the monitor, and the
 * other functions place a given size within its work area. A monitor's origin is in the same
 * pixels as a window's place, but its width and height have to be multiplied by its scale.
 */
#include "windows/places.h"

#include <algorithm>
#include <cmath>

namespace pexlo {

namespace {

constexpr double margin = 16;

}

Monitor monitor_under(const Shell& shell, std::optional<Rect> place)
{
    auto distance = [&](const Monitor& monitor) {
        // Without a place the primary monitor is nearest.
        if (!place)
            return monitor.primary ? 0.0 : 1.0;
        auto [x, y, width, height] = monitor.area;
        auto right = place->x + place->width / 2 - x, down = place->y + place->height / 2 - y;
        // Zero while the middle of the place is inside. Otherwise it is the straight distance to
        // the monitor's edge.
        return std::hypot(std::max({-right, right - width * monitor.scale, 0.0}),
                          std::max({-down, down - height * monitor.scale, 0.0}));
    };
    auto monitors = shell.monitors();
    auto nearest = std::ranges::min_element(monitors, {}, distance);
    return nearest == monitors.end() ? Monitor{{0, 0, 1920, 1080}, {0, 0, 1920, 1040}} : *nearest;
}

Rect work_area(const Shell& shell)
{
    return monitor_under(shell, std::nullopt).work_area;
}

Point centred(const Shell& shell, Size size, double offset)
{
    std::optional<Rect> front; // a game may fill the main monitor while the person is here on another
    for (const auto& window : shell.windows())
        if (window->focused())
            front = window->place();
    auto area = monitor_under(shell, front).work_area;
    // Never below zero, so a window larger than the area starts at its top left corner.
    auto across = std::max(area.width - size.width, 0.0), down = std::max(area.height - size.height, 0.0);
    return {area.x + std::min(across / 2 + offset, across), area.y + std::min(down / 2 + offset, down)};
}

Point bottom_right(const Shell& shell, Size size)
{
    auto area = work_area(shell);
    return {area.x + area.width - size.width - margin, area.y + area.height - size.height - margin};
}

Point beside(const Shell& shell, std::optional<Rect> area, Size size)
{
    constexpr double gap = 12, space_below = 8;
    auto [all, screen, scale, is_main] = monitor_under(shell, area);
    auto right = screen.x + screen.width, bottom = screen.y + screen.height;
    auto place = bottom_right(shell, size);
    if (area) {
        Rect anchor{all.x + (area->x - all.x) / scale, all.y + (area->y - all.y) / scale, area->width / scale,
                    area->height / scale};
        // Tries the right side, then the left, then below. With an anchor from 100 to 300, the
        // right side starts at 312.
        if (auto x = anchor.x + anchor.width + gap; x + size.width <= right)
            place = {x, anchor.y};
        else if (x = anchor.x - size.width - gap; x >= screen.x)
            place = {x, anchor.y};
        else
            place = {anchor.x, anchor.y + anchor.height + gap};
    }
    // clamp needs its upper bound not to be under the lower one, hence the max for sizes that do
    // not fit.
    return {std::clamp(place.x, screen.x, std::max(right - size.width, screen.x)),
            std::clamp(place.y, screen.y, std::max(bottom - size.height - space_below, screen.y))};
}

}
