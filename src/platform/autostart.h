#pragma once

#include "base/result.h"

namespace pexlo {

// Starting with the system, with "--background".
class Autostart {
public:
    virtual ~Autostart() = default;
    virtual Result<> set(bool on) = 0;
};

}
