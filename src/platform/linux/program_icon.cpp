/*
 * Turns the icon resources of a Windows program into a single PNG. program_icon chooses one entry
 * of the icon group, fetches the image that entry names by id, and has it decoded into Pixels by
 * read_png or read_bitmap, depending on how its bytes begin. The result is then shrunk and
 * encoded. Both decoders check the sizes they read before they make a Pixels, and a step that
 * fails ends the whole in nullopt.
 */
#include "platform/linux/program_icon.h"

#include <algorithm>

#include <png.h>

#include "pixels/pixels.h"

namespace pexlo {

namespace {

constexpr std::uint32_t largest_side = 1024;

std::optional<Pixels> read_png(std::string_view bytes)
{
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()))
        return std::nullopt;
    // libpng converts whatever the file holds to four bytes a pixel, and the stride 0 passed below
    // means rows without gaps.
    image.format = PNG_FORMAT_BGRA;
    if (image.width <= largest_side && image.height <= largest_side) {
        Pixels picture({image.width, image.height});
        if (png_image_finish_read(&image, nullptr, picture.bytes.data(), 0, nullptr))
            return picture;
    }
    // Needed when the picture is too large, as only png_image_finish_read frees the reader by
    // itself.
    png_image_free(&image);
    return std::nullopt;
}

// A Windows bitmap as icons hold it: from the bottom, and below it a second one of single bits that hide
// pixels.
std::optional<Pixels> read_bitmap(std::string_view bytes)
{
    // The height counts the rows of both bitmaps, so an icon 32 pixels high says 64.
    auto header = u32_at(bytes, 0), width = u32_at(bytes, 4), height = u32_at(bytes, 8) / 2;
    auto bits = u16_at(bytes, 14);
    bool known_depth = bits == 1 || bits == 4 || bits == 8 || bits == 24 || bits == 32;
    if (header < 40 || header > 256 || u32_at(bytes, 16) != 0 || !known_depth || width == 0 || height == 0 ||
        width > largest_side || height > largest_side)
        return std::nullopt;
    std::size_t colors = 0;
    // A count of zero stands for the full palette, so 16 colours at 4 bits.
    if (bits <= 8)
        colors = std::min(u32_at(bytes, 32) ? u32_at(bytes, 32) : 1u << bits, 256u);
    // Rows are padded to four bytes: 33 pixels of one bit take (33 + 31) / 32 * 4 = 8.
    auto row_size = [&](std::size_t depth) { return (width * depth + 31) / 32 * 4; };
    auto palette = std::size_t{header}, rows = palette + colors * 4, hidden = rows + row_size(bits) * height;
    // From here on palette and rows lie inside `bytes`, and the subtraction below cannot wrap.
    if (hidden > bytes.size())
        return std::nullopt;
    bool has_hidden = bytes.size() - hidden >= row_size(1) * height;

    Pixels picture({width, height});
    bool has_alpha = false;
    for (std::uint32_t y = 0; y < height; ++y) {
        auto row = bytes.substr(rows + row_size(bits) * (height - 1 - y), row_size(bits));
        for (std::uint32_t x = 0; x < width; ++x) {
            const char* color = row.data() + std::size_t{x} * bits / 8;
            if (bits <= 8) {
                // At 4 bits, x = 0 shifts by 4 and x = 1 by 0: the left pixel is in the high half.
                auto index =
                    static_cast<unsigned char>(*color) >> (8 - bits - x * bits % 8) & ((1u << bits) - 1);
                // A palette can be shorter than the depth allows. Such a pixel keeps its initial
                // colour; its alpha is set further down.
                if (index >= colors)
                    continue;
                color = bytes.data() + palette + index * 4;
            }
            auto* pixel = picture.at(x, y);
            std::copy_n(color, 3, pixel);
            pixel[3] = bits == 32 ? color[3] : 255;
            // A fourth byte that is zero everywhere carries no alpha; then the single bits decide.
            has_alpha |= bits == 32 && color[3] != 0;
        }
    }
    if (has_alpha)
        return picture;
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x) {
            auto byte = has_hidden ? bytes[hidden + row_size(1) * (height - 1 - y) + x / 8] : '\0';
            picture.at(x, y)[3] = static_cast<unsigned char>(byte) >> (7 - x % 8) & 1 ? 0 : 255;
        }
    return picture;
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
    // The group can promise more entries than it holds, so its size ends the loop too.
    for (std::size_t i = 0, place = 6; i < u16_at(*group, 4) && place + 14 <= group->size();
         ++i, place += 14) {
        // One byte cannot hold 256, which is written as 0.
        auto side = static_cast<std::uint32_t>(static_cast<unsigned char>((*group)[place]));
        Choice choice{side ? side : 256, u16_at(*group, place + 6), u16_at(*group, place + 12)};
        // The smallest that is large enough, else the largest; of equal ones the one with more colours.
        bool better = choice.side == best.side ? choice.bits > best.bits
                      : best.side < size       ? choice.side > best.side
                                               : choice.side >= size && choice.side < best.side;
        // For size 48 and sides 32, 256, 64: 32 comes first, 256 replaces it as 32 is too small,
        // and 64 replaces 256.
        if (better)
            best = choice;
    }
    auto content = resources.find(PeResources::Type::Icon, best.id);
    if (!content)
        return std::nullopt;
    auto picture = content->starts_with("\x89PNG") ? read_png(*content) : read_bitmap(*content);
    if (!picture)
        return std::nullopt;
    auto png = encode_png(shrink(*picture, {size, size}, Alpha::Counts));
    return png ? std::optional(std::move(*png)) : std::nullopt;
}

}
