// Pictures in memory: four bytes a pixel in the order blue, green, red, alpha, rows from the top.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pexlo {

struct PixelSize {
    std::uint32_t width = 0, height = 0;

    std::size_t pixels() const { return std::size_t{width} * height; }
    bool operator==(const PixelSize&) const = default;
};

// Pixels that somebody else owns.
struct PixelView {
    const std::uint8_t* bytes = nullptr;
    PixelSize size;
    std::size_t stride = 0; // bytes from one row to the next
};

struct Pixels {
    Pixels() = default;
    explicit Pixels(PixelSize size) : size(size), bytes(size.pixels() * 4, '\0') {}

    std::uint8_t* at(std::uint32_t x, std::uint32_t y)
    {
        return reinterpret_cast<std::uint8_t*>(bytes.data()) + (std::size_t{y} * size.width + x) * 4;
    }
    operator PixelView() const
    {
        return {reinterpret_cast<const std::uint8_t*>(bytes.data()), size, std::size_t{size.width} * 4};
    }

    PixelSize size;
    std::string bytes;
};

// The same shape within the limits: never larger than it was, and at least one pixel.
PixelSize fit_within(PixelSize size, PixelSize limits);

enum class Alpha { Counts, Ignored };
// For icons and thumbnails: each new pixel is the mean of those that it covers; hidden ones lend no colour.
Pixels shrink(PixelView from, PixelSize limits, Alpha alpha);
// For moving pictures: quick, and good down to about a third. Fills `to`, whatever its size.
void scale(PixelView from, Pixels& to);

Result<std::string> encode_jpeg(PixelView pixels, int quality); // 1 to 100; without the alpha byte
Result<std::string> encode_png(PixelView pixels);

// As video encoders take it (BT.709, limited range): a byte of brightness for each pixel, then two of colour
// for each four. Width and height are even; `out` takes one and a half bytes a pixel.
void to_nv12(PixelView pixels, std::uint8_t* out);

std::string to_data_url(std::string_view type, std::string_view bytes);

}
