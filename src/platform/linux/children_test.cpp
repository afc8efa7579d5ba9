/*
 * Runs real programs through linux_children and checks their streams, exit codes, failed starts
 * and how long they live.
 */
#include "platform/children.h"

#include <csignal>
#include <thread>

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/no_further_threads.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

std::string all_of(Child& child, Child::Stream stream)
{
    std::string all;
    for (std::string bytes; !(bytes = child.read(stream)).empty();)
        all += bytes;
    return all;
}

}

TEST(Children, SpeaksThroughAllThreeStreams)
{
    auto children = linux_children();
    TemporaryFolder folder;
    // The shell takes the argument after its script as $0, so the quotes and the line break must
    // come back unchanged on the error stream.
    auto child = children->start({*children->find("sh"),
                                  {"-c", "cat; pwd; echo \"$0\" >&2; exit 3", "it's \"one\"\nargument"},
                                  folder.path(),
                                  true,
                                  true});
    ASSERT_TRUE(child);
    EXPECT_TRUE((*child)->write("in "));
    // cat is still waiting for more input, so there is no exit code until close_input lets it
    // finish.
    EXPECT_EQ((*child)->wait({}), std::nullopt);
    (*child)->close_input();
    EXPECT_EQ(all_of(**child, Child::Stream::Output), "in " + folder.path().string() + "\n");
    EXPECT_EQ(all_of(**child, Child::Stream::Errors), "it's \"one\"\nargument\n");
    EXPECT_EQ((*child)->wait(Minutes(1)), 3);
    EXPECT_FALSE((*child)->write("too late"));

    EXPECT_FALSE(children->find("no-such-program"));
    EXPECT_FALSE(children->start({folder / "missing"}));
    EXPECT_FALSE(children->start({*children->find("sh"), {}, folder / "missing"}));
}

TEST(Children, AreNotThereWhereTheSystemHasNoThreadLeft)
{
    auto children = linux_children();
    ChildCommand command{.program = *children->find("true")};
    {
        // The thread that starts children is itself begun by the first start, which is why the
        // shortage is felt here and must not spoil the later attempt.
        NoFurtherThreads shortage;
        EXPECT_FALSE(children->start(command));
    }
    EXPECT_TRUE(children->start(command));
}

TEST(Children, OutliveTheThreadThatStartedThemButNotTheirHandle)
{
    auto children = linux_children();
    std::unique_ptr<Child> child;
    std::thread([&] { child = *children->start({*children->find("cat"), {}, {}, true, true}); }).join();
    ASSERT_TRUE(child->write("alive"));
    EXPECT_EQ(child->read(Child::Stream::Output), "alive");

    auto id = static_cast<pid_t>(child->id());
    child.reset();
    // Signal 0 just asks whether the process exists. A zombie would still count, so this also
    // shows that it was reaped.
    EXPECT_NE(kill(id, 0), 0);
}

}
