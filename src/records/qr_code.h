#pragma once

#include "base/record.h"

namespace pexlo {

struct QrCode {
    std::vector<std::vector<bool>> modules; // rows from top to bottom; true is dark
    std::uint8_t quiet = 4;                 // width of the light border around them
    RECORD(QrCode, modules, quiet)
};

}
