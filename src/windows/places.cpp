#include "windows/places.h"

#include <algorithm>

namespace pexlo {

namespace {

constexpr double margin = 16;

std::optional<Monitor> main_monitor(const Shell& shell)
{
    auto monitors = shell.monitors();
    auto found = std::ranges::find_if(monitors, &Monitor::primary);
    return found == monitors.end() ? std::nullopt : std::optional(*found);
}

}

Rect work_area(const Shell& shell)
{
    auto monitor = main_monitor(shell);
    return monitor ? monitor->work_area : Rect{0, 0, 1920, 1040};
}

double main_scale(const Shell& shell)
{
    auto monitor = main_monitor(shell);
    return monitor ? monitor->scale : 1;
}

Point centred(const Shell& shell, Size size, double offset)
{
    auto area = work_area(shell);
    return {area.x + (area.width - size.width) / 2 + offset,
            area.y + (area.height - size.height) / 2 + offset};
}

Point bottom_right(const Shell& shell, Size size)
{
    auto area = work_area(shell);
    return {area.x + area.width - size.width - margin, area.y + area.height - size.height - margin};
}

Point beside(const Shell& shell, std::optional<Rect> area, Size size)
{
    constexpr double gap = 12, space_below = 8;
    auto screen = work_area(shell);
    auto scale = main_scale(shell);
    auto right = screen.x + screen.width, bottom = screen.y + screen.height;
    auto place = bottom_right(shell, size);
    if (area) {
        Rect anchor{area->x / scale, area->y / scale, area->width / scale, area->height / scale};
        if (auto x = anchor.x + anchor.width + gap; x + size.width <= right)
            place = {x, anchor.y};
        else if (x = anchor.x - size.width - gap; x >= screen.x)
            place = {x, anchor.y};
        else
            place = {anchor.x, anchor.y + anchor.height + gap};
    }
    return {std::clamp(place.x, screen.x, std::max(right - size.width, screen.x)),
            std::clamp(place.y, screen.y, std::max(bottom - size.height - space_below, screen.y))};
}

}
