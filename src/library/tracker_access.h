// For tests that tell the tracker what is installed, or ask what it saw.
#pragma once

#include "library/library.h"

namespace pexlo {

inline Guarded<Tracker>& tracker_of(Library& library)
{
    return library.tracker_;
}

}
