#include "platform/linux/program_icon.h"

#include <algorithm>

#include <png.h>

namespace pexlo {

namespace {

constexpr std::uint32_t largest_side = 1024;

struct Picture {
    std::uint32_t width = 0, height = 0;
    std::string pixels; // red, green, blue and alpha, from the top

    char* at(std::uint32_t x, std::uint32_t y) { return pixels.data() + (std::size_t{y} * width + x) * 4; }
};

std::optional<Picture> read_png(std::string_view bytes)
{
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()))
        return std::nullopt;
    image.format = PNG_FORMAT_RGBA;
    Picture picture{image.width, image.height, {}};
    if (image.width <= largest_side && image.height <= largest_side) {
        picture.pixels.resize(PNG_IMAGE_SIZE(image));
        if (png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr))
            return picture;
    }
    png_image_free(&image);
    return std::nullopt;
}

// A Windows bitmap as icons hold it: from the bottom, and below it a second one of single bits that hide
// pixels.
std::optional<Picture> read_bitmap(std::string_view bytes)
{
    auto header = u32_at(bytes, 0), width = u32_at(bytes, 4), height = u32_at(bytes, 8) / 2;
    auto bits = u16_at(bytes, 14);
    bool known_depth = bits == 1 || bits == 4 || bits == 8 || bits == 24 || bits == 32;
    if (header < 40 || header > 256 || u32_at(bytes, 16) != 0 || !known_depth || width == 0 || height == 0 ||
        width > largest_side || height > largest_side)
        return std::nullopt;
    std::size_t colors = 0;
    if (bits <= 8)
        colors = std::min(u32_at(bytes, 32) ? u32_at(bytes, 32) : 1u << bits, 256u);
    auto row_size = [&](std::size_t depth) { return (width * depth + 31) / 32 * 4; };
    auto palette = std::size_t{header}, rows = palette + colors * 4, hidden = rows + row_size(bits) * height;
    if (hidden > bytes.size())
        return std::nullopt;
    bool has_hidden = bytes.size() - hidden >= row_size(1) * height;

    Picture picture{width, height, std::string(std::size_t{width} * height * 4, '\0')};
    bool has_alpha = false;
    for (std::uint32_t y = 0; y < height; ++y) {
        auto row = bytes.substr(rows + row_size(bits) * (height - 1 - y), row_size(bits));
        for (std::uint32_t x = 0; x < width; ++x) {
            const char* color = row.data() + std::size_t{x} * bits / 8;
            if (bits <= 8) {
                auto index =
                    static_cast<unsigned char>(*color) >> (8 - bits - x * bits % 8) & ((1u << bits) - 1);
                if (index >= colors)
                    continue;
                color = bytes.data() + palette + index * 4;
            }
            auto* pixel = picture.at(x, y);
            pixel[0] = color[2];
            pixel[1] = color[1];
            pixel[2] = color[0];
            pixel[3] = bits == 32 ? color[3] : '\xff';
            has_alpha |= bits == 32 && color[3] != 0;
        }
    }
    if (has_alpha)
        return picture;
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x) {
            auto byte = has_hidden ? bytes[hidden + row_size(1) * (height - 1 - y) + x / 8] : '\0';
            picture.at(x, y)[3] = static_cast<unsigned char>(byte) >> (7 - x % 8) & 1 ? '\0' : '\xff';
        }
    return picture;
}

// Each new pixel is the mean of those that it covers; hidden ones lend no colour.
Picture shrink(Picture from, std::uint32_t size)
{
    auto longer = std::max(from.width, from.height);
    if (longer <= size)
        return from;
    auto scaled = [&](std::uint32_t side) { return std::max(1u, side * size / longer); };
    Picture to{scaled(from.width), scaled(from.height), {}};
    to.pixels.resize(std::size_t{to.width} * to.height * 4);
    for (std::uint32_t y = 0; y < to.height; ++y)
        for (std::uint32_t x = 0; x < to.width; ++x) {
            std::uint64_t sums[3] = {}, alpha = 0, count = 0;
            for (auto v = y * from.height / to.height; v < (y + 1) * from.height / to.height; ++v)
                for (auto u = x * from.width / to.width; u < (x + 1) * from.width / to.width; ++u) {
                    const auto* pixel = reinterpret_cast<const unsigned char*>(from.at(u, v));
                    for (int i = 0; i < 3; ++i)
                        sums[i] += std::uint64_t{pixel[i]} * pixel[3];
                    alpha += pixel[3];
                    ++count;
                }
            auto* pixel = to.at(x, y);
            for (int i = 0; i < 3; ++i)
                pixel[i] = static_cast<char>(alpha ? sums[i] / alpha : 0);
            pixel[3] = static_cast<char>(alpha / count);
        }
    return to;
}

std::optional<std::string> write_png(const Picture& picture)
{
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    image.width = picture.width;
    image.height = picture.height;
    image.format = PNG_FORMAT_RGBA;
    std::string bytes(PNG_IMAGE_PNG_SIZE_MAX(image), '\0');
    png_alloc_size_t size = bytes.size();
    if (!png_image_write_to_memory(&image, bytes.data(), &size, 0, picture.pixels.data(), 0, nullptr))
        return std::nullopt;
    bytes.resize(size);
    return bytes;
}

}

std::optional<std::string> program_icon(const PeResources& resources, std::uint32_t size)
{
    auto group = resources.find(PeResources::Type::IconGroup);
    if (!group)
        return std::nullopt;
    struct Choice {
        std::uint32_t side = 0, bits = 0, id = 0;
    } best;
    for (std::size_t i = 0, place = 6; i < u16_at(*group, 4) && place + 14 <= group->size();
         ++i, place += 14) {
        auto side = static_cast<std::uint32_t>(static_cast<unsigned char>((*group)[place]));
        Choice choice{side ? side : 256, u16_at(*group, place + 6), u16_at(*group, place + 12)};
        // The smallest that is large enough, else the largest; of equal ones the one with more colours.
        bool better = choice.side == best.side ? choice.bits > best.bits
                      : best.side < size       ? choice.side > best.side
                                               : choice.side >= size && choice.side < best.side;
        if (better)
            best = choice;
    }
    auto content = resources.find(PeResources::Type::Icon, best.id);
    if (!content)
        return std::nullopt;
    auto picture = content->starts_with("\x89PNG") ? read_png(*content) : read_bitmap(*content);
    return picture ? write_png(shrink(std::move(*picture), size)) : std::nullopt;
}

}
