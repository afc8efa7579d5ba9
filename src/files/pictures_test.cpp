#include "files/pictures.h"

#include <gmock/gmock.h>

#include "files/picked_files.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

TEST(Pictures, AreToldByTheirFirstBytes)
{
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

TEST(Pictures, OnlyOneThatWillDoIsPicked)
{
    FakeShell shell;
    FakeSystem pc;
    Core core(shell, pc.platform(), std::make_shared<ManualClock>(), "1", pc.folders->data());
    core.picked_files = std::make_shared<PickedFiles>();
    constexpr PictureLimit limit = {10, "Too large."};
    auto file = pc.folders->root / "me.jpg"; // of whatever kind it is
    auto pick = [&](std::string_view content) {
        EXPECT_TRUE(replace_file(file, content));
        pc.dialogs->files = {file};
        return pick_picture(core, limit);
    };

    EXPECT_EQ(pick(""), said("Too large."));
    EXPECT_EQ(pick("GIF89a78901"), said("Too large."));
    EXPECT_EQ(pick("text"), said("Use a JPG, PNG, GIF or WebP picture."));
    auto picked = pick("GIF89a7890");
    ASSERT_TRUE(picked && *picked);
    EXPECT_EQ((*picked)->name, "me.jpg");
    EXPECT_EQ((*picked)->preview, "data:image/gif;base64,R0lGODlhNzg5MA==");
    EXPECT_EQ(read_picked_picture(core, (*picked)->token, limit)->bytes, "GIF89a7890");

    EXPECT_EQ(read_picked_picture(core, "another", limit).error(), rejected(404).error());
    std::filesystem::remove(file);
    EXPECT_EQ(read_picked_picture(core, (*picked)->token, limit).error(), rejected(404).error());
    pc.dialogs->files = {};
    auto closed = pick_picture(core, limit);
    EXPECT_TRUE(closed && !*closed);
}

}
