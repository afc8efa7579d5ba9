#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace pexlo {

// One running program for each data folder: the first start holds the place, a later one hands over its
// arguments.
class SingleInstance {
public:
    virtual ~SingleInstance() = default;

    // True for the first start. False once the running program has taken the arguments.
    virtual Result<bool> claim(const std::vector<std::string>& arguments) = 0;
    // Hears what later starts hand over, on a thread of its own. They wait until somebody listens and gives
    // true: until then each of them may still have to be the next first one.
    virtual void listen(std::function<bool(std::vector<std::string> arguments)> on_later_start) = 0;
    // The program ends: later starts wait until it is gone, and are then the first.
    virtual void stop_listening() = 0;
};

}
