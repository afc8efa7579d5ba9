#pragma once

#if __has_include(<malloc.h>)
#include <malloc.h>
#endif

namespace pexlo {

// After something large has gone: the allocator would keep its room for as long as the program runs.
inline void return_unused_memory()
{
#ifdef __GLIBC__
    malloc_trim(0);
#endif
}

}
