#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace pexlo {

class Store;

// Moments that last over restarts, in unix seconds. One that does not read is none.
std::optional<std::int64_t> kept_time(Store& store, std::string_view key);
void keep_time(Store& store, std::string_view key, std::int64_t time);

}
