/*
 * Tests the codes from end to end: a link code is drawn as a grey picture, read by zbarimg and
 * compared with the text and its payload. The limits of what a code can hold, and a bad id, are
 * tested apart.
 */
#include <cstdio>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"
#include "qr/link_code.h"
#include "qr/qr_code.h"

namespace pexlo {

// As a phone sees it: the code is painted with its border and read by another program.
TEST(QrCode, ReadsBackFromAPicture)
{
    auto keys = make_link_keys();
    ASSERT_TRUE(keys);
    auto text = link_code_text("https://pexlo.test", LinkRole::WantsKeys,
                               "00112233-4455-6677-8899-aabbccddeeff", *keys);
    ASSERT_TRUE(text);
    auto code = make_qr_code(*text);
    ASSERT_TRUE(code);

    constexpr int scale = 3;
    // In modules, with the border on both sides: 21 modules and a border of 4 would give 29, or 87
    // pixels.
    auto width = code->modules.size() + 2 * code->quiet;
    std::string picture = fmt::format("P5 {0} {0} 255\n", width * scale);
    for (std::size_t y = 0; y < width * scale; ++y)
        for (std::size_t x = 0; x < width * scale; ++x) {
            // Within the top or left border the subtraction wraps round to a huge unsigned number,
            // so the comparisons below find it outside the code and paint it light.
            auto row = y / scale - code->quiet, column = x / scale - code->quiet;
            bool dark =
                row < code->modules.size() && column < code->modules.size() && code->modules[row][column];
            picture += dark ? '\0' : '\xff';
        }
    TemporaryFolder folder;
    ASSERT_TRUE(replace_file(folder / "code.pgm", picture));
    auto* reader = popen(
        ("zbarimg --quiet --raw -Sdisable -Sqrcode.enable " + (folder / "code.pgm").string()).c_str(), "r");
    std::string read;
    for (int c; (c = std::getc(reader)) != EOF;)
        read += static_cast<char>(c);
    pclose(reader);
    EXPECT_EQ(read, *text + "\n");

    auto payload = base64url_decode(text->substr(text->find('#') + 1));
    ASSERT_TRUE(payload);
    // The length is given because the bytes contain a zero, at which a plain C string would end.
    // The first two are the version and the role WantsKeys.
    EXPECT_EQ(*payload,
              std::string("\x01\x01\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xaa\xbb\xcc\xdd\xee\xff", 18) +
                  keys->public_key + std::string(keys->secret.reveal()));
    EXPECT_EQ(payload->size(), 82u);
}

TEST(QrCode, RefusesWhatItCannotHold)
{
    // 2,331 bytes are the most that the largest QR code holds at level M.
    EXPECT_TRUE(make_qr_code(std::string(2331, 'a')));
    EXPECT_FALSE(make_qr_code(std::string(2332, 'a')));
    // The id is checked before the keys are touched, so empty keys do here.
    EXPECT_EQ(link_code_text("https://pexlo.test", LinkRole::GivesKeys, "12", LinkKeys()), rejected(502));
}

}
