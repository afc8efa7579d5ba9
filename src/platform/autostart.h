#pragma once

#include "base/result.h"

namespace pexlo {

// Starting with the system, with "--background".
class Autostart {
public:
    virtual ~Autostart() = default;
    virtual Result<> set(bool on) = 0;
    virtual bool is_on() const = 0; // the desktop has a switch of its own
};

}
