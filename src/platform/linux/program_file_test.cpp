/*
 * Builds small PE programs byte by byte, writes them to a temporary drive C: and checks what
 * linux_program_file reads back from them. Single resources are made first, then program_with lays
 * them out as a resource section behind minimal headers. whole_program is the complete example,
 * which the damage test also takes as its starting point. path_of writes to the same file each
 * time, so its path stands for the content written last.
 */
#include "platform/program_file.h"

#include <fstream>
#include <map>
#include <random>

#include <gmock/gmock.h>
#include <png.h>

#include "base/files.h"
#include "base/text.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

std::string number(std::uint64_t value, std::size_t size)
{
    std::string bytes;
    for (; size > 0; --size, value >>= 8)
        bytes += static_cast<char>(value & 0xff);
    return bytes;
}
std::string u16(std::uint64_t value)
{
    return number(value, 2);
}
std::string u32(std::uint64_t value)
{
    return number(value, 4);
}
std::string wide(std::string_view text)
{
    std::string bytes;
    for (std::size_t position = 0; position < text.size();)
        bytes += u16(next_char(text, position)); // none of these needs two units
    return bytes + u16(0);
}
std::string padded(std::string bytes)
{
    bytes.resize((bytes.size() + 3) / 4 * 4);
    return bytes;
}

// The section lies at 0x200 in the file but is addressed as if loaded at 0x1000, so a reader has
// to convert between the two.
constexpr std::uint32_t section_address = 0x1000, section_place = 0x200;

// A program that is nothing but its resources, one of each type and id.
std::string program_with(const std::map<std::pair<std::uint32_t, std::uint32_t>, std::string>& resources)
{
    auto folder = [](std::size_t count) { return std::string(12, '\0') + u16(0) + u16(count); };
    std::map<std::uint32_t, std::vector<std::uint32_t>> types;
    for (const auto& [place, content] : resources)
        types[place.first].push_back(place.second);

    // Folders stand in three levels, for type, id and language, then come descriptions and
    // contents. The offsets have to be known before anything is written: for the four resources of
    // whole_program, level2 is 16 + 8 * 4 = 48, level3 is 48 + 4 * 24 = 144, descriptions start at
    // 240 and contents at 304.
    std::size_t level2 = 16 + 8 * types.size(), level3 = level2;
    for (const auto& [type, ids] : types)
        level3 += 16 + 8 * ids.size();
    std::size_t descriptions = level3 + 24 * resources.size(),
                contents = descriptions + 16 * resources.size();
    std::string first = folder(types.size()), second, third, description, content;
    for (const auto& [type, ids] : types) {
        // The top bit says that the offset leads to a further folder; the entries of the third
        // level lack it and lead to a description.
        first += u32(type) + u32((level2 + second.size()) | 1u << 31);
        second += folder(ids.size());
        for (auto id : ids) {
            second += u32(id) + u32((level3 + third.size()) | 1u << 31);
            third += folder(1) + u32(1033) + u32(descriptions + description.size());
            const auto& bytes = resources.at({type, id});
            // Unlike the offsets above, this is an address in the loaded program, so
            // section_address is added. The size leaves out the padding.
            description +=
                u32(section_address + contents + content.size()) + u32(bytes.size()) + u32(0) + u32(0);
            content += padded(bytes);
        }
    }
    auto section = first + second + third + description + content;

    auto program = "MZ" + std::string(58, '\0') + u32(64);
    program += std::string("PE\0\0", 4) + u16(0x8664) + u16(1) + std::string(12, '\0') + u16(240) + u16(0);
    // The entry for the resources stands 128 bytes into this header, after 2 + 110 + 16.
    auto options = u16(0x20b) + std::string(110 + 16, '\0') + u32(section_address) + u32(section.size());
    options.resize(240);
    program += options + std::string(".rsrc\0\0\0", 8) + u32(section.size()) + u32(section_address) +
               u32(section.size()) + u32(section_place) + std::string(16, '\0');
    // The headers take 368 bytes; filling up to 0x200 puts the section where its header says.
    program.resize(section_place);
    return program + section;
}

std::string version_node(std::string_view name, bool is_text, const std::string& value,
                         const std::string& children)
{
    // Six zeros hold the place of the header so that the padding counts from the start of the
    // node; the real numbers replace them below.
    auto head = padded(std::string(6, '\0') + wide(name));
    auto body = children.empty() ? value : padded(value) + children;
    return padded(u16(head.size() + body.size()) + u16(is_text ? value.size() / 2 : value.size()) +
                  u16(is_text) + head.substr(6) + body);
}

std::string version(std::string_view language, std::string_view product)
{
    auto texts = version_node("CompanyName", true, wide("Somebody"), "") +
                 version_node("ProductName", true, wide(product), "");
    // The translation stays 040904b0 whatever language is given, so another language makes a table
    // that the translation does not name.
    return version_node("VS_VERSION_INFO", false, std::string(52, '\1'),
                        version_node("StringFileInfo", true, "", version_node(language, true, "", texts)) +
                            version_node("VarFileInfo", true, "",
                                         version_node("Translation", false, u16(0x409) + u16(1200), "")));
}

// 64 pixels wide, 32 bits deep: opaque red above, half-transparent blue below.
std::string bitmap_icon()
{
    // An icon's bitmap states twice its height, 128 for 64 rows, since the mask behind the colours
    // counts too.
    auto bytes = u32(40) + u32(64) + u32(128) + u16(1) + u16(32) + std::string(24, '\0');
    for (int y = 0; y < 64; ++y) // from the bottom
        for (int x = 0; x < 64; ++x)
            bytes += y < 32 ? std::string("\xff\0\0\x80", 4) : std::string("\0\0\xff\xff", 4);
    return bytes + std::string(64 * 8, '\0');
}

std::string whole_program()
{
    auto manifest =
        "<assembly><requestedPrivileges><requestedExecutionLevel level=\"requireAdministrator\"/>";
    // The group of type 14 names the picture by its id, the 7 at its end, which has to match {3,
    // 7}.
    return program_with(
        {{{3, 7}, bitmap_icon()},
         {{14, 1},
          u16(0) + u16(1) + u16(1) + std::string("\x40\x40\0\0", 4) + u16(1) + u16(32) + u32(0) + u16(7)},
         {{16, 1}, version("040904b0", "  Some Gäme ")},
         {{24, 1}, manifest}});
}

class ProgramFileTest : public testing::Test {
protected:
    std::string path_of(std::string_view content)
    {
        std::filesystem::create_directory(pc / "drive_c");
        std::ofstream(pc / "drive_c/game.exe", std::ios::binary) << content;
        return "C:\\game.exe";
    }

    TemporaryFolder pc;
    std::shared_ptr<ProgramFile> file = linux_program_file(linux_drives(pc.path()));
};

}

TEST_F(ProgramFileTest, ReadsWhatAProgramSaysOfItself)
{
    auto path = path_of(whole_program());
    EXPECT_EQ(file->product_name(path), "Some Gäme");
    EXPECT_TRUE(file->wants_administrator(path));

    auto icon = file->icon(path, 32);
    ASSERT_TRUE(icon);
    png_image image = {.version = PNG_IMAGE_VERSION};
    ASSERT_TRUE(png_image_begin_read_from_memory(&image, icon->png.data(), icon->png.size()));
    EXPECT_EQ(image.width, 32);
    EXPECT_EQ(image.height, 32);
    // The format has to be set between the two reading calls, as the size of the buffer and the
    // order of its bytes depend on it.
    image.format = PNG_FORMAT_RGBA;
    std::string pixels(PNG_IMAGE_SIZE(image), '\0');
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr));
    EXPECT_EQ(pixels.substr(0, 4), std::string("\xff\0\0\xff", 4));
    EXPECT_EQ(pixels.substr(pixels.size() - 4), std::string("\0\0\xff\x80", 4));
}

TEST_F(ProgramFileTest, TakesTheNameOfTheFirstLanguageOnly)
{
    EXPECT_EQ(file->product_name(path_of(program_with({{{16, 1}, version("040704b0", "Ein Spiel")}}))),
              std::nullopt);
    EXPECT_EQ(file->product_name(path_of(program_with({{{16, 1}, version("040904b0", "   ")}}))),
              std::nullopt);
    EXPECT_EQ(file->product_name(path_of("#!/bin/sh\n")), std::nullopt);
}

// Programs come from anywhere. Whatever stands in them, reading ends, and in bounds: this finds its faults
// when it runs with the address checks on.
TEST_F(ProgramFileTest, SurvivesDamagedPrograms)
{
    auto whole = whole_program();
    // A fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int round = 0; round < 400; ++round) {
        auto damaged = whole;
        if (round % 4 == 0)
            damaged.resize(random() % damaged.size());
        // Most of a program are pixels; the numbers that lead astray stand in front and at the end.
        for (int i = 0; i < 6 && !damaged.empty(); ++i) {
            auto near = random() % 1500;
            // In a file no longer than near, counting from the end wraps around to a huge number,
            // which the next check refuses.
            auto place = random() % 2 ? near : damaged.size() - 1 - near;
            if (place < damaged.size())
                damaged[place] = static_cast<char>(random() % 3 ? random() : 0xff);
        }
        auto path = path_of(damaged);
        file->product_name(path);
        file->icon(path, 32);
        file->wants_administrator(path);
    }
}

TEST_F(ProgramFileTest, TellsProgramsFromOtherFiles)
{
    // Two bytes are no complete program; the ending exe decides. The call also creates drive_c,
    // which the files below need.
    path_of("MZ");
    ASSERT_TRUE(replace_file(pc / "drive_c/native", "\x7f"
                                                    "ELF"));
    ASSERT_TRUE(replace_file(pc / "drive_c/notes.txt", "#!"));
    std::filesystem::permissions(pc / "drive_c/native", std::filesystem::perms::owner_all);
    std::filesystem::create_directory(pc / "drive_c/folder.exe");
    EXPECT_TRUE(file->is_program("C:\\GAME.EXE"));
    EXPECT_TRUE(file->is_program("C:\\native"));
    for (const auto* other : {"C:\\notes.txt", "C:\\folder.exe", "C:\\missing.exe"})
        EXPECT_FALSE(file->is_program(other)) << other;
}

}
