/*
 * Tries the checks on beginnings of pictures written as hex, and the picking on a fake system with
 * a real file. The tests of size take a picture exactly at the limit, add one row by changing a
 * byte of its height, and look at whether the answer changes. The last test replaces one file's
 * content again and again and follows a good picture from the dialog to its token and back.
 */
#include "files/pictures.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "files/picked_files.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

TEST(Pictures, AreToldByTheirFirstBytes)
{
    // Most kinds stand beside a near miss: a signature with its last byte changed or missing, or
    // RIFF with another name in it. "RIFF1234WEBP" is refused because more than 12 bytes are
    // needed.
    const std::pair<std::string, std::optional<std::string_view>> cases[] = {
        {"\x89PNG\r\n\x1a\n", "image/png"},
        {"\x89PNG\r\n\x1a ", {}},
        {"\xff\xd8\xff", "image/jpeg"},
        {"\xff\xd8", {}},
        {"GIF89a", "image/gif"},
        {"RIFF1234WEBPV", "image/webp"},
        {"RIFF1234WEBP", {}},
        {"RIFF1234WAVEfmt ", {}},
        {"<svg onload=\"alert(1)\"></svg>", {}},
        {"", {}},
    };
    for (const auto& [bytes, type] : cases)
        EXPECT_EQ(sniff_image_mime(bytes), type) << bytes;
}

// 8000 × 6250 pixels are fifty million, as real encoders write them; one more row is too much.
TEST(Pictures, AreShownUpToFiftyMillionPixels)
{
    // The GIFs end before their frame's flags, so they do not count as moving and the larger limit
    // applies. The second has a screen of 1 × 1 and takes its size from the frame.
    const struct {
        std::string_view type, beginning;
        // Where the lowest byte of the height lies: 18 6a ends at 23 in the PNG, while 6a 18
        // begins at 8 in the first GIF.
        std::size_t height_at;
        char row = 1; // at that place
    } cases[] = {
        {"image/png", "89504e470d0a1a0a0000000d4948445200001f400000186a", 23},
        {"image/gif", "474946383961401f6a18f0000000808000000021f90400000000002c0000000000000000", 8},
        {"image/gif", "474946383961010001000000002c00000000401f6a18", 20},
        {"image/jpeg", "ffd8ffe000104a46494600010100000100010000ffffc0001108186a1f40", 27},
        {"image/webp", "52494646bc69010057454250565038580a000000100000003f1f00691800", 27},
        {"image/webp", "52494646ac070000574542505650384c9f0700002f3f5f1a06", 22, 0x40},
        {"image/webp", "52494646e05e01005745425056503820d45e01007027299d012a401f6a18", 28},
    };
    for (const auto& [type, beginning, height_at, row] : cases) {
        auto picture = hex_decode(beginning).value();
        EXPECT_EQ(shown_image_mime(picture), type) << beginning;
        // 8000 × 6251 is 50008000. In the packed WebP the height begins at bit 14, which is bit 6
        // of its second byte, so a row is 0x40 there.
        picture[height_at] = static_cast<char>(picture[height_at] + row);
        EXPECT_EQ(shown_image_mime(picture), std::nullopt) << beginning;
    }
    // The segment claims 65535 bytes and leads past the end, so no frame is found and the size
    // stays unknown.
    EXPECT_EQ(shown_image_mime("\xff\xd8\xff\xe1\xff\xff and so on"), std::nullopt) << "of any size";
    EXPECT_EQ(shown_image_mime("text"), std::nullopt);
}

// 1920 × 1080 pixels, as real encoders write them; one more row is too much, but not for the one that stands
// still.
TEST(Pictures, ThatMoveAreShownUpToTwoMillionPixels)
{
    // The first GIF has a second frame behind the first, the second ends after one. The third
    // breaks off inside its first frame: its block claims 255 bytes that are not there, and so it
    // counts as moving. PNG and WebP say it in a chunk and in a flag.
    const struct {
        std::string_view bytes;
        std::size_t height_at;
        bool moves = true;
    } cases[] = {
        {"47494638396180073804f00000ff000000000021f904000a00000021ff0b4e45545343415045322e3003010000"
         "002c00000000010001000002024401"
         "0021f904000a0000002c0000000001000100800000ff00000002024401003b",
         8},
        {"47494638396180073804f00000ff000000000021f90400000000002c00000000010001000002024401003b", 8, false},
        {"47494638396180073804f00000ff000000000021f90400000000002c00000000800738040008ff01", 8},
        {"89504e470d0a1a0a0000000d4948445200000780000004380802000000fdd49a73"
         "00000009704859730000000100000001004f25c4d6000000086163544c0000000200000001",
         23},
        {"52494646c001000057454250565038580a000000020000007f0700370400414e494d06000000ffffffff0100", 27},
    };
    for (const auto& [bytes, height_at, moves] : cases) {
        auto picture = hex_decode(bytes).value();
        EXPECT_TRUE(shown_image_mime(picture)) << bytes;
        // 1920 × 1081 is 2075520, above the limit of 2073600 for moving pictures but far below
        // that for still ones.
        ++picture[height_at];
        EXPECT_EQ(shown_image_mime(picture).has_value(), !moves) << bytes;
    }
}

TEST(Pictures, OnlyOneThatWillDoIsPicked)
{
    FakeShell shell;
    FakeSystem pc;
    Core core(shell, pc.platform(), std::make_shared<ManualClock>(), "1", pc.folders->data());
    core.picked_files = std::make_shared<PickedFiles>();
    // The shortest JPEG that tells its size, 288 × 288 in 11 bytes. In `huge` the letters of
    // "many" are read as height and width, 28001 × 28281, at the same length in bytes.
    const std::string picture("\xff\xd8\xff\xc0\0\x11\x08\x01\x20\x01\x20", 11),
        huge = picture.substr(0, 7) + "many";
    // The limit is the picture's own length, so a single byte more is too large.
    const PictureLimit limit = {picture.size(), "Too large."};
    auto file = pc.folders->root / "me.gif"; // of whatever kind it is
    auto pick = [&](std::string_view content) {
        EXPECT_TRUE(replace_file(file, content));
        pc.dialogs->files = {file};
        return pick_picture(core, limit);
    };

    EXPECT_EQ(pick(""), said("Too large."));
    EXPECT_EQ(pick(picture + "1"), said("Too large."));
    EXPECT_EQ(pick("text"), said("Use a JPG, PNG, GIF or WebP picture."));
    EXPECT_EQ(pick(huge), said("That picture has too many pixels. Use a smaller one."));
    auto picked = pick(picture);
    ASSERT_TRUE(picked && *picked);
    EXPECT_EQ((*picked)->name, "me.gif");
    // The preview is a JPEG although the file is called "me.gif".
    EXPECT_EQ((*picked)->preview, "data:image/jpeg;base64,/9j/wAARCAEgASA=");
    EXPECT_EQ(read_picked_picture(core, (*picked)->token, limit)->bytes, picture);

    EXPECT_EQ(read_picked_picture(core, "another", limit).error(), rejected(404).error());
    // The token is still known, but the file is read anew and has gone.
    std::filesystem::remove(file);
    EXPECT_EQ(read_picked_picture(core, (*picked)->token, limit).error(), rejected(404).error());
    pc.dialogs->files = {};
    // A closed dialog is a success without a picture, not an error.
    auto closed = pick_picture(core, limit);
    EXPECT_TRUE(closed && !*closed);
}

}
