#pragma once

#include "base/clock.h"
#include "base/result.h"

namespace pexlo {

// Between half and one and a half times as long: many PCs that lost the service do not come back in step.
Milliseconds jittered(Milliseconds time);

// How long a long-poll waits after a failure: the longer, the more often the service was not there.
class PollPause {
public:
    Milliseconds after(const Error& error);
    void answered() { failures_ = 0; }

private:
    int failures_ = 0;
};

}
