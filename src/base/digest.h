#pragma once

#include <string_view>

#include "base/secret.h"

namespace pexlo {

// 32 bytes.
Bytes sha256(std::string_view bytes);

}
