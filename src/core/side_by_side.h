// Requests and other work of which no part waits for another.
#pragma once

#include <functional>

#include "core/core.h"

namespace pexlo {

// Runs `work` for each number below `count`, several at a time, and returns when all are done. The caller
// takes part, so it ends also where the system has no other thread to give.
void side_by_side(Core& core, std::size_t count, const std::function<void(std::size_t)>& work,
                  std::size_t most_at_once = 10);

}
