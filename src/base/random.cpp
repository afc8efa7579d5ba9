/*
 * Draws bytes from the kernel's generator and shapes 16 of them into a UUID.
 */
#include "base/random.h"

#include <cerrno>
#include <sys/random.h>

#include "base/text.h"

namespace pexlo {

Result<Bytes> random_bytes(std::size_t count)
{
    Bytes bytes(count, '\0');
    for (std::size_t filled = 0; filled < count;) {
        // May give fewer bytes than asked for, or be interrupted by a signal, hence the loop.
        auto got = getrandom(bytes.data() + filled, count - filled, 0);
        if (got < 0 && errno != EINTR)
            return said("The system gave no random numbers. Restart the PC and try again.");
        if (got > 0)
            filled += static_cast<std::size_t>(got);
    }
    return bytes;
}

Result<std::string> random_uuid()
{
    auto bytes = TRY(random_bytes(16));
    // Version 4, and below it the variant: 0xe4 in byte 8 becomes 0xa4.
    bytes[6] = static_cast<char>((bytes[6] & 0x0f) | 0x40);
    bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80);
    auto text = hex_lower(bytes);
    for (std::size_t position : {8, 13, 18, 23})
        text.insert(position, "-");
    return text;
}

}
