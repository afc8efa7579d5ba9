/*
 * Keeps moments in the store as decimal text; a missing, malformed or overflowing one reads as
 * none.
 */
#include "connection/kept_time.h"

#include <charconv>

#include "store/store.h"

namespace pexlo {

std::optional<std::int64_t> kept_time(Store& store, std::string_view key)
{
    auto text = store.kv_get(key).value_or("");
    std::string_view digits = text;
    // from_chars takes no plus sign, so it is dropped here; "+-5" keeps it and fails instead of
    // reading as -5.
    if (digits.starts_with('+') && !digits.starts_with("+-"))
        digits.remove_prefix(1);
    std::int64_t time = 0;
    auto [end, failed] = std::from_chars(digits.data(), digits.data() + digits.size(), time);
    if (failed != std::errc() || end != digits.data() + digits.size())
        return std::nullopt;
    return time;
}

void keep_time(Store& store, std::string_view key, std::int64_t time)
{
    (void)store.kv_set(key, std::to_string(time));
}

}
