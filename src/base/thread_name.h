// What debuggers and tools that list threads call them.
#pragma once

#include <string_view>

#if __has_include(<pthread.h>)
#include <pthread.h>
#endif

namespace pexlo {

// Fits where the system keeps it, or does not compile.
struct ThreadName {
    consteval ThreadName(const char* the_text) : text(the_text)
    {
        if (std::string_view(the_text).size() > 15)
            throw "Linux keeps 15 letters of a thread's name.";
    }

    const char* text;
};

// Of the thread that calls it.
inline void name_thread(ThreadName name)
{
#ifdef __linux__
    pthread_setname_np(pthread_self(), name.text);
#endif
}

}
