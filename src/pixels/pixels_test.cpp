/*
 * Checks sizes, averaging, encoding and video conversion on small pictures of one colour, with a
 * few pixels changed where it matters. filled() builds both inputs and expected results. The
 * encoders are checked by decoding their output with the libraries themselves, so exact bytes are
 * compared only for lossless PNG.
 */
#include "pixels/pixels.h"

#include <gmock/gmock.h>
#include <png.h>
#include <turbojpeg.h>

namespace pexlo {

namespace {

using Colour = std::array<std::uint8_t, 4>; // blue, green, red, alpha

Pixels filled(PixelSize size, Colour colour)
{
    Pixels pixels(size);
    for (std::size_t i = 0; i < size.pixels(); ++i)
        std::ranges::copy(colour, pixels.at(0, 0) + i * 4);
    return pixels;
}

TEST(Pixels, FitKeepsTheShapeAndNeverEnlarges)
{
    // In turn: the same shape, limited by height, limited by width, already small enough, and so
    // flat that the height must be kept at 1.
    const std::pair<PixelSize, PixelSize> cases[] = {
        {{1920, 1080}, {384, 216}}, {{1000, 2000}, {108, 216}}, {{3840, 1080}, {384, 108}},
        {{100, 50}, {100, 50}},     {{30000, 1}, {384, 1}},
    };
    for (auto [size, fitted] : cases)
        EXPECT_EQ(fit_within(size, {384, 216}), fitted) << size.width;
}

TEST(Pixels, HiddenPixelsLendNoColourUnlessAlphaIsIgnored)
{
    auto pixels = filled({2, 1}, {200, 0, 0, 0});
    std::ranges::copy(Colour{0, 0, 100, 255}, pixels.at(1, 0));
    // With alpha counted, red is 100 * 255 / 255 = 100 and alpha 255 / 2 = 127. Ignored, both
    // pixels weigh the same, so blue is 200 / 2 = 100 and red 50.
    EXPECT_EQ(shrink(pixels, {1, 1}, Alpha::Counts).bytes, filled({1, 1}, {0, 0, 100, 127}).bytes);
    EXPECT_EQ(shrink(pixels, {1, 1}, Alpha::Ignored).bytes, filled({1, 1}, {100, 0, 50, 255}).bytes);
}

TEST(Pixels, EncodersKeepTheColoursOfAPartOfAPicture)
{
    auto whole = filled({40, 16}, {30, 90, 220, 128});
    std::ranges::copy(Colour{0, 0, 0, 0}, whole.at(39, 0)); // beside the part
    // Rows are 16 pixels wide but 160 bytes apart. An encoder that took the rows as adjoining
    // would run into the black pixel at column 39.
    PixelView part{whole.at(0, 0), {16, 16}, 40 * 4};
    std::uint8_t decoded[16 * 16 * 4];

    auto png = encode_png(part).value();
    png_image image = {.version = PNG_IMAGE_VERSION};
    ASSERT_TRUE(png_image_begin_read_from_memory(&image, png.data(), png.size()));
    image.format = PNG_FORMAT_RGBA;
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, decoded, 0, nullptr));
    // Read back as RGBA, so blue and red have changed places against the source.
    EXPECT_EQ(std::string(decoded, std::end(decoded)), filled({16, 16}, {220, 90, 30, 128}).bytes);

    auto jpeg = encode_jpeg(part, 80).value();
    std::unique_ptr<void, decltype(&tjDestroy)> decoder(tjInitDecompress(), tjDestroy);
    ASSERT_EQ(tjDecompress2(decoder.get(), reinterpret_cast<const unsigned char*>(jpeg.data()), jpeg.size(),
                            decoded, 16, 0, 16, TJPF_RGBX, 0),
              0);
    // Byte 400 is the red of the fifth pixel in the seventh row: 6 * 64 + 4 * 4. JPEG loses a
    // little, hence the tolerance.
    EXPECT_NEAR(decoded[400], 220, 3);
    EXPECT_NEAR(decoded[401], 90, 3);
    EXPECT_NEAR(decoded[402], 30, 3);

    // Pictures without pixels must give an error.
    EXPECT_FALSE(encode_png(Pixels()));
    EXPECT_FALSE(encode_jpeg(Pixels(), 80));
}

TEST(Pixels, VideoColoursAreThoseOfBt709)
{
    // The standard's full colour bars: Y, Cb, Cr.
    const std::pair<Colour, std::array<int, 3>> bars[] = {
        {{255, 255, 255, 0}, {235, 128, 128}}, {{0, 255, 255, 0}, {219, 16, 138}},
        {{255, 255, 0, 255}, {188, 154, 16}},  {{0, 255, 0, 255}, {173, 42, 26}},
        {{0, 0, 255, 0}, {63, 102, 240}},      {{255, 0, 0, 0}, {32, 240, 118}},
        {{0, 0, 0, 255}, {16, 128, 128}},
    };
    for (auto [colour, expected] : bars) {
        // 140 bytes of brightness, then 70 of colour. A width of 70 is no multiple of 8 or 16, so
        // the pixels left over after whole groups are checked too.
        std::vector<std::uint8_t> video(70 * 2 * 3 / 2);
        to_nv12(filled({70, 2}, colour), video.data());
        // Colour bytes alternate from 140 on: even places hold Cb, odd ones Cr.
        for (std::size_t i = 0; i < video.size(); ++i)
            ASSERT_NEAR(video[i], i < 140 ? expected[0] : expected[1 + i % 2], 1)
                << expected[0] << " at " << i;
    }
}

}

}
