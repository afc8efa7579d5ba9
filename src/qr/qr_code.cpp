#include "qr/qr_code.h"

#include <memory>
#include <string>

#include <qrencode.h>

namespace pexlo {

namespace {

constexpr std::uint8_t quiet_zone = 4; // what readers ask for around a code

}

std::optional<QrCode> make_qr_code(std::string_view text)
{
    // Level M still reads when a seventh of the code is covered, by a reflection say.
    std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
        QRcode_encodeString(std::string(text).c_str(), 0, QR_ECLEVEL_M, QR_MODE_8, 1), QRcode_free);
    if (!code)
        return std::nullopt;
    auto width = static_cast<std::size_t>(code->width);
    QrCode result{.modules = {width, std::vector<bool>(width)}, .quiet = quiet_zone};
    for (std::size_t row = 0; row < width; ++row)
        for (std::size_t column = 0; column < width; ++column)
            result.modules[row][column] = code->data[row * width + column] & 1; // the lowest bit: dark
    return result;
}

}
