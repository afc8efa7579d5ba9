/*
 * Scales pictures in memory and encodes them as JPEG, PNG or data URLs. fit_within() chooses a
 * size, shrink() allocates a picture of that size and averages into it, and scale() fills a
 * picture that the caller already has. The encoders take a view with its own stride, so they can
 * work on a part of a larger picture, and report failure with one shared message.
 */
#include "pixels/pixels.h"

#include <algorithm>
#include <memory>

#include <libyuv/scale_argb.h>
#include <png.h>
#include <turbojpeg.h>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr auto not_encoded = "The picture could not be encoded.";

}

PixelSize fit_within(PixelSize size, PixelSize limits)
{
    if (size.width <= limits.width && size.height <= limits.height)
        return size;
    auto scaled = [](std::uint64_t side, std::uint64_t to, std::uint64_t from) {
        // Very flat shapes would round down to nothing: 30000 by 1 within 384 gives 1 * 384 /
        // 30000 = 0, raised to 1.
        return std::max(1u, static_cast<std::uint32_t>(side * to / from));
    };
    // Compares the two shapes by cross-multiplying, in 64 bits so that the products fit. For 1000
    // by 2000 within 384 by 216, 216000 is less than 768000, so the height is the tighter limit
    // and the width becomes 1000 * 216 / 2000 = 108.
    if (std::uint64_t{size.width} * limits.height >= std::uint64_t{size.height} * limits.width)
        return {limits.width, scaled(size.height, limits.width, size.width)};
    return {scaled(size.width, limits.height, size.height), limits.height};
}

Pixels shrink(PixelView from, PixelSize limits, Alpha alpha)
{
    Pixels to(fit_within(from.size, limits));
    auto [width, height] = to.size;
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x) {
            // Each block ends where the next begins, so no source pixel is skipped or counted
            // twice: five columns shrunk to two give 0 to 2 and 2 to 5. As the picture never
            // grows, a block holds at least one pixel.
            auto left = std::size_t{x} * from.size.width / width, right = (x + 1uz) * from.size.width / width;
            auto top = std::size_t{y} * from.size.height / height,
                 bottom = (y + 1uz) * from.size.height / height;
            std::uint64_t sums[3] = {}, weights = 0;
            for (auto row = top; row < bottom; ++row)
                for (auto column = left; column < right; ++column) {
                    const auto* pixel = from.bytes + row * from.stride + column * 4;
                    // Ignored gives every pixel the full weight, which also makes the resulting
                    // alpha 255.
                    std::uint64_t weight = alpha == Alpha::Counts ? pixel[3] : 255;
                    for (int i = 0; i < 3; ++i)
                        sums[i] += pixel[i] * weight;
                    weights += weight;
                }
            auto* pixel = to.at(x, y);
            // Colours are divided by the summed alpha, not by the number of pixels. A fully hidden
            // block has a sum of zero and becomes black.
            for (int i = 0; i < 3; ++i)
                pixel[i] = static_cast<std::uint8_t>(weights ? sums[i] / weights : 0);
            pixel[3] = static_cast<std::uint8_t>(weights / ((right - left) * (bottom - top)));
        }
    return to;
}

void scale(PixelView from, Pixels& to)
{
    auto number = [](auto value) { return static_cast<int>(value); };
    libyuv::ARGBScale(from.bytes, number(from.stride), number(from.size.width), number(from.size.height),
                      to.at(0, 0), number(to.size.width * 4), number(to.size.width), number(to.size.height),
                      libyuv::kFilterBox);
}

Result<std::string> encode_jpeg(PixelView pixels, int quality)
{
    std::unique_ptr<void, decltype(&tjDestroy)> encoder(tjInitCompress(), tjDestroy);
    unsigned char* bytes = nullptr;
    unsigned long length = 0;
    bool made = encoder && tjCompress2(encoder.get(), pixels.bytes, static_cast<int>(pixels.size.width),
                                       static_cast<int>(pixels.stride), static_cast<int>(pixels.size.height),
                                       TJPF_BGRX, &bytes, &length, TJSAMP_420, quality, 0) == 0;
    // The encoder allocates the buffer because it was handed a null pointer. Taking ownership
    // before looking at the result frees it on failure too.
    std::unique_ptr<unsigned char, decltype(&tjFree)> owned(bytes, tjFree);
    if (!made)
        return said(not_encoded);
    return std::string(reinterpret_cast<const char*>(bytes), length);
}

Result<std::string> encode_png(PixelView pixels)
{
    if (pixels.size.pixels() == 0)
        return said(not_encoded);
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    image.width = pixels.size.width;
    image.height = pixels.size.height;
    image.format = PNG_FORMAT_BGRA;
    // Room for the largest possible result; the call then sets length to what it really wrote, and
    // the string is cut to that.
    std::string bytes(PNG_IMAGE_PNG_SIZE_MAX(image), '\0');
    png_alloc_size_t length = bytes.size();
    if (!png_image_write_to_memory(&image, bytes.data(), &length, 0, pixels.bytes,
                                   static_cast<png_int_32>(pixels.stride), nullptr))
        return said(not_encoded);
    bytes.resize(length);
    return bytes;
}

std::string to_data_url(std::string_view type, std::string_view bytes)
{
    return "data:" + std::string(type) + ";base64," + base64_encode(bytes);
}

}
