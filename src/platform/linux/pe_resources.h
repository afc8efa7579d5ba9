// The resources inside a Windows program: its icons, version and manifest. The file may come from anywhere,
// so nothing in it is trusted.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace pexlo {

class PeResources {
public:
    enum class Type : std::uint32_t { Icon = 3, IconGroup = 14, Version = 16, Manifest = 24 };

    // None when it is no Windows program or has no resources.
    static std::optional<PeResources> read(const Path& program);

    // The one with this id, or the first of its type; of several languages the first.
    std::optional<std::string_view> find(Type type, std::optional<std::uint32_t> id = {}) const;

private:
    struct Entry {
        std::uint32_t id, offset;
        bool is_folder;
    };

    PeResources(std::string section, std::uint32_t address, std::uint32_t root)
        : section_(std::move(section)), address_(address), root_(root)
    {}
    std::vector<Entry> entries(std::uint32_t folder) const;

    std::string section_;   // the part of the program that holds them
    std::uint32_t address_; // where that part lies in memory: contents are given by their address there
    std::uint32_t root_;    // where the tree begins in it
};

// Little-endian numbers at any place of a text; 0 beyond its end.
std::uint16_t u16_at(std::string_view bytes, std::size_t offset);
std::uint32_t u32_at(std::string_view bytes, std::size_t offset);

}
