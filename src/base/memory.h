#pragma once

#if __has_include(<malloc.h>)
#include <malloc.h>
#endif

namespace pexlo {

// Before the first thread. The allocator would make eight heaps for each core and hand them to new threads in
// turn; each keeps room for the largest thing that it ever held, and all but the first also when asked to
// return it.
inline void share_heaps_among_threads()
{
#ifdef __GLIBC__
    mallopt(M_ARENA_MAX, 2);
#endif
}

// After something large has gone: the allocator would keep its room for as long as the program runs.
inline void return_unused_memory()
{
#ifdef __GLIBC__
    malloc_trim(0);
#endif
}

}
