#pragma once

#include <functional>

#include "core/commands.h"

namespace pexlo {

// The road from a page's call to the command's body and back.
class Dispatch {
public:
    // `core` gives null until the program has been set up.
    Dispatch(const Commands& commands, std::function<Core*()> core);

    // On the window thread. Answers each call exactly once: a sync command's before it returns.
    void handle(PageCall call) const;

private:
    const Commands& commands_;
    std::function<Core*()> core_;
};

}
