#include "platform/linux/pe_resources.h"

#include <algorithm>
#include <fstream>

namespace pexlo {

namespace {

constexpr std::size_t largest_section = 64u << 20;

std::string read_part(std::ifstream& file, std::size_t offset, std::size_t size)
{
    std::string part(size, '\0');
    file.clear();
    file.seekg(static_cast<std::streamoff>(offset));
    file.read(part.data(), static_cast<std::streamsize>(size));
    part.resize(static_cast<std::size_t>(std::max<std::streamsize>(0, file.gcount())));
    return part;
}

}

std::uint16_t u16_at(std::string_view bytes, std::size_t offset)
{
    if (offset > bytes.size() || bytes.size() - offset < 2)
        return 0;
    auto byte = [&](std::size_t i) {
        return static_cast<unsigned>(static_cast<unsigned char>(bytes[offset + i]));
    };
    return static_cast<std::uint16_t>(byte(0) | byte(1) << 8);
}

std::uint32_t u32_at(std::string_view bytes, std::size_t offset)
{
    if (offset > bytes.size() || bytes.size() - offset < 4)
        return 0;
    return u16_at(bytes, offset) | static_cast<std::uint32_t>(u16_at(bytes, offset + 2)) << 16;
}

std::optional<PeResources> PeResources::read(const Path& program)
{
    std::ifstream file(program, std::ios::binary);
    auto start = read_part(file, 0, 64);
    if (!start.starts_with("MZ") || start.size() < 64)
        return std::nullopt;
    constexpr std::size_t most_header = 24 + 65535 + 96 * 40;
    auto header = read_part(file, u32_at(start, 60), most_header);
    if (!header.starts_with(std::string_view("PE\0\0", 4)))
        return std::nullopt;

    // Behind the signature: 20 bytes on the file, then the optional header, whose length depends on its kind.
    auto sections = std::min<std::uint32_t>(u16_at(header, 6), 96);
    auto options = u16_at(header, 20);
    bool wide = u16_at(header, 24) == 0x20b;
    std::size_t folders = 24 + (wide ? 112 : 96);
    auto root = u32_at(header, folders + 2 * 8); // the third of them leads to the resources
    if (root == 0)
        return std::nullopt;
    for (std::size_t i = 0; i < sections; ++i) {
        auto section = 24 + options + i * 40;
        auto address = u32_at(header, section + 12), size = u32_at(header, section + 16);
        if (root < address || root - address >= size)
            continue;
        std::error_code error;
        auto place = u32_at(header, section + 20);
        auto whole = std::filesystem::file_size(program, error);
        if (error || place >= whole)
            return std::nullopt;
        auto there = std::min<std::uintmax_t>({size, whole - place, largest_section});
        return PeResources(read_part(file, place, there), address, root - address);
    }
    return std::nullopt;
}

std::optional<std::string_view> PeResources::find(Type type, std::optional<std::uint32_t> id) const
{
    // Three levels: type, id, language.
    auto types = entries(0);
    auto of_type = std::ranges::find(types, static_cast<std::uint32_t>(type), &Entry::id);
    if (of_type == types.end() || !of_type->is_folder)
        return std::nullopt;
    auto ids = entries(of_type->offset);
    auto of_id = id ? std::ranges::find(ids, *id, &Entry::id) : ids.begin();
    if (of_id == ids.end() || !of_id->is_folder)
        return std::nullopt;
    auto languages = entries(of_id->offset);
    if (languages.empty() || languages[0].is_folder)
        return std::nullopt;

    auto description = root_ + std::size_t{languages[0].offset};
    auto place = std::size_t{u32_at(section_, description)} - address_;
    auto size = u32_at(section_, description + 4);
    if (place >= section_.size() || size > section_.size() - place)
        return std::nullopt;
    return std::string_view(section_).substr(place, size);
}

std::vector<PeResources::Entry> PeResources::entries(std::uint32_t folder) const
{
    std::vector<Entry> entries;
    std::size_t place = root_ + std::size_t{folder};
    auto count = std::size_t{u16_at(section_, place + 12)} + u16_at(section_, place + 14);
    for (place += 16; count > 0 && place + 8 <= section_.size(); --count, place += 8) {
        auto offset = u32_at(section_, place + 4);
        entries.push_back({u32_at(section_, place), offset & 0x7fffffff, (offset >> 31) != 0});
    }
    return entries;
}

}
