// Where windows go on the screen, in logical pixels.
#pragma once

#include "shell/shell.h"

namespace pexlo {

// The one nearest to the middle of a place, which may lie beyond every edge; without a place the main one. A
// monitor's corner is the same in logical pixels and in the screen's own, so the place may be in either.
Monitor monitor_under(const Shell& shell, std::optional<Rect> place);
// The part of the main screen that panels and docks leave free.
Rect work_area(const Shell& shell);

// On the monitor of the window of ours that the person is in, else on the main one.
Point centred(const Shell& shell, Size size, double offset = 0);
Point bottom_right(const Shell& shell, Size size);
// Right of the area (in the screen's own pixels), else left of it, else below; the whole window stays on the
// area's monitor.
Point beside(const Shell& shell, std::optional<Rect> area, Size size);

}
