#pragma once

#include "base/clock.h"
#include "base/result.h"

namespace pexlo {

// Between half and one and a half times as long: many PCs that lost the service do not come back in step.
Milliseconds jittered(Milliseconds time);

// How long the service may hold a long-poll, and how much longer its answer is waited for.
inline constexpr Seconds longest_poll(15), beyond_poll(15);
// Between two looks whether there is anything to poll for.
inline constexpr Seconds while_idle(5);

// After an answer without news: a service that does not hold requests is not asked without end.
Milliseconds pause_after_nothing(Milliseconds held);

// How long a long-poll waits after a failure: the longer, the more often the service was not there.
class PollPause {
public:
    Milliseconds after(const Error& error);
    // Whether it is the first good answer after a failure.
    bool answered();
    // Time after time the answer made no sense: asking from the same place again would never end.
    bool is_stuck() const { return unreadable_ >= 5; }

private:
    bool failed_ = false, was_there_ = false;
    int failures_ = 0, unreadable_ = 0;
};

}
