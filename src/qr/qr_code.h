#pragma once

#include <optional>
#include <string_view>

#include "records/qr_code.h"

namespace pexlo {

// None for a text that is too long for a QR code (about 2,300 bytes).
std::optional<QrCode> make_qr_code(std::string_view text);

}
