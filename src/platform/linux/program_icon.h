#pragma once

#include <optional>
#include <string>

#include "platform/linux/pe_resources.h"

namespace pexlo {

// The program's own icon as PNG, at most `size` pixels wide and high.
std::optional<std::string> program_icon(const PeResources& resources, std::uint32_t size);

}
