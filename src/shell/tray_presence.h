#pragma once

namespace pexlo {

// Whether anything on the desktop shows the tray's icon just now. On the window thread.
bool desktop_has_tray();

}
