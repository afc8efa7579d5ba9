#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pexlo {

// The PC's registry, read only. Keys and names are compared without case.
class Registry {
public:
    enum class Root { LocalMachine, CurrentUser };

    virtual ~Registry() = default;
    virtual bool has_key(Root root, std::string_view key) const = 0;
    virtual std::optional<std::string> text(Root root, std::string_view key, std::string_view name) const = 0;
    virtual std::optional<std::uint32_t> number(Root root, std::string_view key,
                                                std::string_view name) const = 0;
    virtual std::vector<std::string> subkeys(Root root,
                                             std::string_view key) const = 0; // their names, in order
};

}
