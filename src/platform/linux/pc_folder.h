// The folder tree that stands for the PC, in the shape of a Wine prefix: links for its drives in dosdevices/,
// its registry in system.reg and user.reg.
#pragma once

#include "base/files.h"

namespace pexlo {

// $PEXLO_PC, else $WINEPREFIX, else the user's ~/.wine.
Path pc_folder(const Path& home);

}
