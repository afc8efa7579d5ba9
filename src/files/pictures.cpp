/*
 * Tells pictures and videos by their first bytes and refuses pictures with too many pixels.
 * sniff_image_mime finds the type, size_of and moves read the header of that format, and
 * shown_image_mime weighs the two against a limit. The readers work on bytes that may be cut short
 * or made up: number_at gives zero behind the end, which also ends the loops over blocks. Picking
 * goes through read_picture first, and only a picture that passes gets a token from
 * core.picked_files; reading by token runs the same checks again.
 */
#include "files/pictures.h"

#include <algorithm>
#include <bit>

#include "base/text.h"
#include "files/picked_files.h"
#include "pixels/pixels.h"
#include "platform/dialogs.h"

namespace pexlo {

namespace {

// Four bytes each when it is drawn, and often twice that.
constexpr std::size_t most_pixels = 50'000'000;
// Of one that moves: each of its pictures is unpacked and drawn, many a second, for as long as it is in
// sight.
constexpr std::size_t most_moving_pixels = 1920 * 1080;

// Zero where the bytes end before it.
std::uint32_t number_at(std::string_view bytes, std::size_t at, std::size_t size, std::endian order)
{
    if (at + size > bytes.size())
        return 0;
    std::uint32_t number = 0;
    for (std::size_t i = 0; i < size; ++i)
        number = number << 8 |
                 static_cast<std::uint8_t>(bytes[order == std::endian::big ? at + i : at + size - 1 - i]);
    return number;
}

// Eight bytes of signature, then the first chunk's length and name of four bytes each, put the
// width at 16 and the height at 20.
PixelSize png_size(std::string_view bytes)
{
    return {number_at(bytes, 16, 4, std::endian::big), number_at(bytes, 20, 4, std::endian::big)};
}

// Behind a list of blocks, each with its length before it.
std::size_t behind_gif_blocks(std::string_view bytes, std::size_t at)
{
    // A length of zero ends the list, and so does the end of the bytes. For 03 a b c 00 the loop
    // goes from 0 to 4, and the result is 5.
    while (auto block = number_at(bytes, at, 1, std::endian::little))
        at += 1 + block;
    return at + 1;
}

std::size_t behind_gif_colours(std::size_t at, std::uint32_t flags)
{
    // The top bit says that there is a table, the lowest three how large it is, at three bytes a
    // colour: 0xf0 gives 3 << 1, six bytes for two colours.
    return at + (flags & 0x80 ? 3uz << ((flags & 7) + 1) : 0);
}

// Each of these extensions is '!', a byte for its kind, and a list of blocks.
std::size_t behind_gif_remarks(std::string_view bytes, std::size_t at)
{
    while (number_at(bytes, at, 1, std::endian::little) == '!')
        at = behind_gif_blocks(bytes, at + 2);
    return at;
}

std::optional<std::size_t> first_gif_frame(std::string_view bytes)
{
    // The header and the screen's description take 13 bytes, with the flags of the colour table at
    // 10.
    auto colours = behind_gif_colours(13, number_at(bytes, 10, 1, std::endian::little));
    auto at = behind_gif_remarks(bytes, colours);
    if (number_at(bytes, at, 1, std::endian::little) != ',')
        return std::nullopt;
    return at;
}

// The engine makes room for a first frame that is larger than its screen.
std::optional<PixelSize> gif_size(std::string_view bytes)
{
    auto number = [&](std::size_t at) { return number_at(bytes, at, 2, std::endian::little); };
    auto frame = first_gif_frame(bytes);
    if (!frame)
        return std::nullopt;
    // From the frame's ',' on, left, top, width and height stand at 1, 3, 5 and 7. A screen of 1 ×
    // 1 with a frame of 8000 × 6250 counts as 8000 × 6250.
    return PixelSize{std::max(number(6), number(*frame + 1) + number(*frame + 5)),
                     std::max(number(8), number(*frame + 3) + number(*frame + 7))};
}

bool gif_moves(std::string_view bytes)
{
    auto first = first_gif_frame(bytes);
    if (!first)
        return false;
    // A frame's description takes ten bytes, the last of them its flags; its own colours may
    // follow. `content` is then at the byte with the code size, and the blocks begin one behind
    // it.
    auto content = behind_gif_colours(*first + 10, number_at(bytes, *first + 9, 1, std::endian::little));
    auto next = behind_gif_remarks(bytes, behind_gif_blocks(bytes, content + 1));
    // Of a long file only the beginning is known: where that ends within the first frame, others may follow.
    return content < bytes.size() && (next >= bytes.size() || bytes[next] == ',');
}

// It says so before its first content.
bool png_moves(std::string_view bytes)
{
    for (std::size_t at = 8; at + 8 <= bytes.size();) {
        auto kind = bytes.substr(at + 4, 4);
        if (kind == "acTL" || kind == "IDAT")
            return kind == "acTL";
        // Length, name and checksum take 12 bytes around the content: the first chunk, with 13
        // bytes, leads from 8 to 33. Even an empty chunk moves on, so the loop ends.
        at += 12uz + number_at(bytes, at, 4, std::endian::big);
    }
    return false;
}

// Needs more than 12 bytes, as sniff_image_mime asks for, since substr throws when it starts
// behind the end. Only the extended form, VP8X, has this flag for animation.
bool webp_moves(std::string_view bytes)
{
    return bytes.substr(12, 4) == "VP8X" && (number_at(bytes, 20, 1, std::endian::little) & 2);
}

PixelSize webp_size(std::string_view bytes)
{
    auto number = [&](std::size_t at, std::size_t size) {
        return number_at(bytes, at, size, std::endian::little);
    };
    // 14 bits, the most a side takes in the two simple forms.
    constexpr std::uint32_t side = (1 << 14) - 1;
    auto kind = bytes.substr(12, 4);
    // Each side less one, in three bytes.
    if (kind == "VP8X")
        return {number(24, 3) + 1, number(27, 3) + 1};
    // Both sides less one, packed into 32 bits: 3f 5f 1a 06 is 0x061a5f3f, whose low 14 bits are
    // 7999 and the next 14 are 6249, so 8000 × 6250.
    if (kind == "VP8L")
        return {(number(21, 4) & side) + 1, (number(21, 4) >> 14 & side) + 1};
    // The upper two bits of each number are a scale and not part of the size.
    return {number(26, 2) & side, number(28, 2) & side};
}

// It stands behind the camera's notes.
std::optional<PixelSize> jpeg_size(std::string_view bytes)
{
    auto number = [&](std::size_t at) { return number_at(bytes, at, 2, std::endian::big); };
    std::size_t at = 2;
    while ((at = bytes.find('\xff', at)) < bytes.size()) {
        auto mark = number_at(bytes, ++at, 1, std::endian::big);
        // c0 to cf begin a frame, except these three, which carry tables or are reserved.
        bool is_frame = mark >= 0xc0 && mark <= 0xcf && mark != 0xc4 && mark != 0xc8 && mark != 0xcc;
        // Length and precision stand between the mark and the height, and the height comes before
        // the width. All eight bytes must be there, or a size would be read as zero.
        if (is_frame && at + 8 <= bytes.size())
            return PixelSize{number(at + 6), number(at + 4)};
        // These have no length behind them. After a filling 0xff, `at` stays on that byte, so the
        // next search takes it as the beginning of the real mark.
        bool stands_alone = mark <= 0x01 || (mark >= 0xd0 && mark <= 0xd9) || mark == 0xff;
        if (!stands_alone)
            at += 1 + number(at + 1);
    }
    return std::nullopt;
}

// None when so few of its bytes do not tell.
std::optional<PixelSize> size_of(std::string_view type, std::string_view bytes)
{
    // `type` must come from sniff_image_mime: whatever is not named here is read as WebP.
    if (type == "image/jpeg")
        return jpeg_size(bytes);
    if (type == "image/gif")
        return gif_size(bytes);
    return type == "image/png" ? png_size(bytes) : webp_size(bytes);
}

bool moves(std::string_view type, std::string_view bytes)
{
    return (type == "image/gif" && gif_moves(bytes)) || (type == "image/png" && png_moves(bytes)) ||
           (type == "image/webp" && webp_moves(bytes));
}

Result<Picture> read_picture(const Path& path, const PictureLimit& limit)
{
    std::error_code error;
    auto size = std::filesystem::file_size(path, error);
    if (error)
        return rejected(404);
    // An empty file gets the same sentence as one that is too large.
    if (size == 0 || size > limit.bytes)
        return said(limit.sentence);
    auto bytes = read_file(path, limit.bytes);
    if (!bytes)
        return said("That file could not be read.");
    // Asked for by itself, since shown_image_mime gives none both for another kind of file and for
    // too many pixels, and the person should hear which it is.
    auto type = sniff_image_mime(*bytes);
    if (!type)
        return said("Use a JPG, PNG, GIF or WebP picture.");
    if (!shown_image_mime(*bytes))
        return said("That picture has too many pixels. Use a smaller one.");
    // `type` views a literal and not the bytes, so it stays valid when they are moved.
    return Picture{*std::move(bytes), *type};
}

}

std::optional<std::string_view> sniff_image_mime(std::string_view bytes)
{
    if (bytes.starts_with("\x89PNG\r\n\x1a\n"))
        return "image/png";
    if (bytes.starts_with("\xff\xd8\xff"))
        return "image/jpeg";
    if (bytes.starts_with("GIF8"))
        return "image/gif";
    // RIFF is a container for sound and video too, so the name at 8 decides. The four bytes
    // between are a length and are not looked at.
    if (bytes.size() > 12 && bytes.starts_with("RIFF") && bytes.substr(8).starts_with("WEBP"))
        return "image/webp";
    return std::nullopt;
}

std::optional<std::string_view> shown_image_mime(std::string_view bytes)
{
    auto type = sniff_image_mime(bytes);
    auto size = type ? size_of(*type, bytes) : std::nullopt;
    // Exactly the limit still passes. One that moves may have 2073600 pixels, one that stands
    // still fifty million. A picture whose size cannot be found is refused like one that is too
    // large.
    if (!size || size->pixels() > (moves(*type, bytes) ? most_moving_pixels : most_pixels))
        return std::nullopt;
    return type;
}

std::optional<std::string_view> sniff_video_mime(std::string_view bytes)
{
    // The first box of such a file has its length at 0, "ftyp" at 4 and the brand at 8.
    if (bytes.size() >= 12 && bytes.substr(4).starts_with("ftyp"))
        return bytes.substr(8).starts_with("qt") ? "video/quicktime" : "video/mp4";
    if (bytes.starts_with("\x1a\x45\xdf\xa3"))
        return "video/webm";
    return std::nullopt;
}

std::string pasted_image_name(std::string_view bytes)
{
    auto type = sniff_image_mime(bytes).value_or("image/png");
    // The part behind the slash serves as the extension, except for "jpeg". Bytes of an unknown
    // kind are named as PNG.
    return "pasted-image." + std::string(type == "image/jpeg" ? "jpg" : type.substr(type.find('/') + 1));
}

Result<std::optional<PickedImage>> pick_picture(Core& core, const PictureLimit& limit)
{
    static const std::vector<FileKind> pictures = {{"Pictures", {"png", "jpg", "jpeg", "gif", "webp"}}};
    auto chosen = core.system.dialogs->pick_files("Choose a picture", pictures, false);
    if (chosen.empty())
        return std::nullopt;
    // Checked before add, so a picture that is refused leaves no token behind.
    auto picture = TRY(read_picture(chosen.front(), limit));
    auto picked = core.picked_files->add({chosen.front()});
    if (picked.empty()) // It went away meanwhile.
        return word("failed");
    return PickedImage{picked.front().token, picked.front().name, to_data_url(picture.type, picture.bytes)};
}

Result<Picture> read_picked_picture(Core& core, std::string_view token, const PictureLimit& limit)
{
    // An unknown or forgotten token gives the same error as a file that has gone.
    auto path = core.picked_files->path(token);
    if (!path)
        return rejected(404);
    return read_picture(*path, limit);
}

}
