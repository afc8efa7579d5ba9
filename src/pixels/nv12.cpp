// libyuv converts to BT.601 only. The factors are those of BT.709 for the limited range, times 256; every sum
// fits 16 bits, which lets the compiler work on eight pixels at once.
#include <cstring>

#include "pixels/pixels.h"

namespace pexlo {

namespace {

using Sum = std::uint16_t;

template <class Word>
Word read(const std::uint8_t* bytes)
{
    Word word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

void brightness_row(const std::uint8_t* __restrict row, std::size_t width, std::uint8_t* __restrict out)
{
    for (std::size_t x = 0; x < width; ++x) {
        auto pixel = read<std::uint32_t>(row + x * 4);
        Sum blue = pixel & 255, green = pixel >> 8 & 255, red = pixel >> 16 & 255;
        out[x] =
            static_cast<std::uint8_t>(static_cast<Sum>(47 * red + 157 * green + 16 * blue + 0x1080) >> 8);
    }
}

void colour_row(const std::uint8_t* __restrict upper, const std::uint8_t* __restrict lower, std::size_t pairs,
                std::uint8_t* __restrict out)
{
    for (std::size_t x = 0; x < pairs; ++x) {
        // Two colours at a time, each with room for its sum.
        std::uint32_t blue_and_red = 0x00020002, green_and_alpha = 2;
        for (const auto* bytes : {upper + x * 8, upper + x * 8 + 4, lower + x * 8, lower + x * 8 + 4}) {
            blue_and_red += read<std::uint32_t>(bytes) & 0x00ff00ff;
            green_and_alpha += read<std::uint32_t>(bytes) >> 8 & 0x00ff00ff;
        }
        Sum blue = blue_and_red >> 2 & 255, green = green_and_alpha >> 2 & 255,
            red = blue_and_red >> 18 & 255;
        out[x * 2] =
            static_cast<std::uint8_t>(static_cast<Sum>(112 * blue - 86 * green - 26 * red + 0x8080) >> 8);
        out[x * 2 + 1] =
            static_cast<std::uint8_t>(static_cast<Sum>(112 * red - 102 * green - 10 * blue + 0x8080) >> 8);
    }
}

void convert(PixelView pixels, std::uint8_t* out)
{
    std::size_t width = pixels.size.width;
    auto* colours = out + pixels.size.pixels();
    for (std::size_t y = 0; y + 1 < pixels.size.height; y += 2) {
        const auto *upper = pixels.bytes + y * pixels.stride, *lower = upper + pixels.stride;
        brightness_row(upper, width, out + y * width);
        brightness_row(lower, width, out + (y + 1) * width);
        colour_row(upper, lower, width / 2, colours + y / 2 * width);
    }
}

#ifdef __x86_64__
// The same loops on sixteen pixels at once.
[[gnu::target("avx2"), gnu::flatten]] void convert_with_avx2(PixelView pixels, std::uint8_t* out)
{
    convert(pixels, out);
}
#endif

}

void to_nv12(PixelView pixels, std::uint8_t* out)
{
#ifdef __x86_64__
    if (__builtin_cpu_supports("avx2"))
        return convert_with_avx2(pixels, out);
#endif
    convert(pixels, out);
}

}
