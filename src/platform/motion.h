#pragma once

namespace pexlo {

// Whether the person has switched off the desktop's animations.
bool desktop_reduces_motion();

}
