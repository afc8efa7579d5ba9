#pragma once

#include <cstdint>

namespace pexlo {

// Calls are numbered as they arrive; this is the one whose command runs on this thread. An async command may
// begin after a later call has been answered, and tells so by their numbers.
inline thread_local std::uint64_t call_number = 0;

}
