#pragma once

#include <QRegion>
#include <QWindow>

namespace pexlo {

// Whether something mixes the windows' clear areas with what lies below them. Without it they are black.
bool compositor_runs();

// Cuts a window down to this region, in the screen's own pixels. (QWindow::setMask does nothing for a window
// that draws with the graphics card.)
void cut_window(WId window, const QRegion& region);

}
