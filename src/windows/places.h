// Where windows go on the screen, in logical pixels.
#pragma once

#include "shell/shell.h"

namespace pexlo {

// The part of the main screen that panels and docks leave free.
Rect work_area(const Shell& shell);
double main_scale(const Shell& shell);

Point centred(const Shell& shell, Size size, double offset = 0);
Point bottom_right(const Shell& shell, Size size);
// Right of the area (in the screen's own pixels), else left of it, else below; the whole window stays on the
// screen.
Point beside(const Shell& shell, std::optional<Rect> area, Size size);

}
