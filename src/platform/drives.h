#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "platform/pc_path.h"

namespace pexlo {

// The PC's drives: where its Windows paths lie for this system.
class Drives {
public:
    virtual ~Drives() = default;

    // Takes both slashes; each part matches by its exact name, else by the one equal without case. A last
    // part that does not exist yet is kept as written. None for a drive that is not there.
    virtual std::optional<std::filesystem::path> to_native(std::string_view path) const = 0;
    virtual std::optional<PcPath> to_windows(const std::filesystem::path& path) const = 0;

    // "C:\" and so on: the fixed drives, in order.
    virtual std::vector<PcPath> fixed() const = 0;
};

}
