#include "base/secret.h"

#include <malloc.h>
#include <stdlib.h>
#include <string.h>

namespace pexlo {

void wipe(void* data, std::size_t size)
{
    explicit_bzero(data, size);
}

void wipe(std::string& text)
{
    // A text that shrank still holds its old bytes up to its capacity.
    text.resize(text.capacity());
    wipe(text.data(), text.size());
    text.clear();
}

bool equal_in_constant_time(std::string_view a, std::string_view b)
{
    if (a.size() != b.size())
        return false;
    unsigned char difference = 0;
    for (std::size_t i = 0; i < a.size(); ++i)
        difference |= static_cast<unsigned char>(a[i] ^ b[i]);
    return difference == 0;
}

Secret::Secret(std::string&& text) : text_(text)
{
    wipe(text);
}

Secret::Secret(Secret&& other) noexcept
{
    text_.swap(other.text_);
    // A short text lives inside the string object, so swapping copied it: what stays behind is wiped here.
    wipe(other.text_);
}

Secret& Secret::operator=(Secret&& other) noexcept
{
    if (this != &other) {
        wipe(text_);
        text_.swap(other.text_);
        wipe(other.text_);
    }
    return *this;
}

}

// On its way into or out of a Secret a password passes through texts that nobody can reach: the JSON
// library's buffers, every size that a growing text has had, a request's body. So whatever C++ frees in this
// process is wiped first. The sanitizers need these two functions for themselves.
#ifndef SANITIZED

[[gnu::noinline]] void operator delete(void* block) noexcept
{
    if (!block)
        return;
    pexlo::wipe(block, malloc_usable_size(block));
    free(block);
}

void operator delete(void* block, std::size_t) noexcept
{
    operator delete(block);
}

#endif
