#pragma once

#include <algorithm>

#if __has_include(<malloc.h>)
#include <malloc.h>
#endif
#if __has_include(<sys/resource.h>)
#include <sys/resource.h>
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

// For this program and those that it starts. A crash would write every password in memory to the disk, where
// the desktop keeps such files.
inline void write_no_core_files()
{
#ifdef RLIMIT_CORE
    // Too small for any file; and of 1, unlike 0, the system hands nothing to a program that collects them.
    rlimit limit{};
    getrlimit(RLIMIT_CORE, &limit);
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 1);
    setrlimit(RLIMIT_CORE, &limit);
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
