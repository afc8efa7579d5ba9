#pragma once

#include <QRegion>
#include <QWindow>

namespace pexlo {

// Whether something mixes the windows' clear areas with what lies below them. Without it they are black.
bool compositor_runs();

// Cuts a window down to this region, in the screen's own pixels. (QWindow::setMask does nothing for a window
// that draws with the graphics card.)
void cut_window(WId window, const QRegion& region);

// Brings a window to the front with the keyboard, for the person asked for it. Of windows that ask in their
// own name, most window managers keep those behind that the person did not touch last.
void activate_for_the_person(WId window);

// Keeps a window that is not on the screen yet out of the task bar, and of what Alt+Tab offers.
void keep_out_of_lists(WId window);

}
