/*
 * Checks both ways into PickedFiles: add called directly, and window events that pass through the
 * listener of make_picked_files. The first test follows tokens until they are forgotten. The
 * second sends drags to fake windows and reads the events that their pages get.
 */
#include "files/picked_files.h"

#include <gmock/gmock.h>

#include "modules/modules.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "windows/windows.h"

namespace pexlo {

TEST(PickedFiles, PagesKnowFilesByTokensOnly)
{
    TemporaryFolder folder;
    ASSERT_TRUE(replace_file(folder / "a.txt", "12345"));
    PickedFiles files;
    // The missing file and the folder are left out, so one of three remains.
    auto picked = files.add({folder / "missing", folder / "a.txt", folder.path()});
    ASSERT_EQ(picked.size(), 1U);
    EXPECT_EQ(picked[0].name, "a.txt");
    EXPECT_EQ(picked[0].size, 5U);
    EXPECT_EQ(files.path(picked[0].token), folder / "a.txt");
    // A path is no token, even that of a known file.
    EXPECT_EQ(files.path((folder / "a.txt").string()), std::nullopt);

    // They are forgotten together once there are more than 200.
    files.add(std::vector<Path>(199, folder / "a.txt"));
    // One and 199 make 200, which is not above the limit, so this call adds the 201st and the
    // first token still works. The next call finds 201 and clears them all before it adds its own.
    auto kept = files.add({folder / "a.txt"});
    EXPECT_TRUE(files.path(picked[0].token));
    files.add({folder / "a.txt"});
    EXPECT_FALSE(files.path(picked[0].token) || files.path(kept[0].token));
}

TEST(PickedFiles, DroppedFilesReachTheChatTheyWereDroppedOn)
{
    FakeShell shell;
    FakeSystem pc;
    Core core(shell, pc.platform(), std::make_shared<ManualClock>(), "1", pc.folders->data());
    // make_picked_files listens to core.windows at once, and its listener asks core.modules, so
    // both are made first.
    core.windows = std::make_shared<Windows>(core);
    core.modules = std::make_shared<Modules>(core.data_folder);
    make_picked_files(core);
    (void)shell.open({.label = "chat-sam"});
    (void)shell.open({.label = "main"});
    auto file = pc.folders->root / "a.txt";
    ASSERT_TRUE(replace_file(file, "12345"));

    // Gives only the events that this one step caused, as each call takes them out of the shell.
    auto drag = [&](std::string label, WindowEvent::Kind kind, std::vector<std::string> paths) {
        WindowEvent event{kind, std::move(label), std::move(paths), {}};
        core.windows->handle(event);
        return shell.take_events();
    };
    using Kind = WindowEvent::Kind;
    EXPECT_THAT(drag("chat-sam", Kind::FilesDragged, {file}),
                testing::ElementsAre(SentEvent{"chat:drag", "true", "chat-sam"}));
    // A folder dropped along with the file does not stop it: the end of the drag comes first, then
    // a list with the file alone.
    auto dropped = drag("chat-sam", Kind::FilesDropped, {pc.folders->root.path(), file});
    ASSERT_EQ(dropped.size(), 2U);
    EXPECT_EQ(dropped[0], (SentEvent{"chat:drag", "false", "chat-sam"}));
    auto files = from_json<std::vector<PickedFile>>(dropped[1].payload);
    ASSERT_TRUE(files && files->size() == 1);
    EXPECT_EQ(core.picked_files->path(files->front().token), file);

    // One event only, the end of the drag.
    EXPECT_THAT(drag("chat-sam", Kind::DragLeft, {}), testing::SizeIs(1));
    EXPECT_THAT(drag("main", Kind::FilesDropped, {file}), testing::IsEmpty())
        << "there are no communities here";
}

}
