// Sharing a monitor or a window in a call.
#pragma once

#include "share/watcher.h"

namespace pexlo {

class Share {
public:
    explicit Share(Core& core) : watcher(core) {}

    ShareWatcher watcher;
};

void make_share(Core& core);
void begin_share(Core& core); // starts the watcher

}
