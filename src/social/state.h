#pragma once

#include "base/guarded.h"
#include "base/secret.h"

namespace pexlo {

// What the staff's PIN was exchanged for. It stays in memory, and no page ever sees it.
struct StaffPass {
    Secret text; // empty: locked
    // Of locks, unlocks and sign-outs: an answer that was on its way meanwhile changes nothing.
    std::uint64_t changes = 0;

    void change_to(Secret other)
    {
        text = std::move(other);
        ++changes;
    }
};

class Social {
public:
    Guarded<StaffPass> staff_pass;
};

}
