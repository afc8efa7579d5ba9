#pragma once

#include <string>
#include <vector>

#include "base/files.h"

namespace pexlo {

// A browser whose window can be captured only while it draws without the graphics card.
struct Browser {
    std::string id, name;       // "edge", "Edge"
    std::string program;        // its processes' name, lower-cased
    std::vector<Path> settings; // where it may keep them: the first that is there counts
};

}
