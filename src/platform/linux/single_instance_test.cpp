/*
 * Claims one data folder with several instances inside one process, which works because each opens
 * the lock file itself and flock ties the lock to that opening. Promises and futures carry what
 * the listener's thread hears back to the test and fix the order of events. A second test checks
 * the message of a claim that fails.
 */
#include "platform/single_instance.h"

#include <future>

#include <gmock/gmock.h>

#include "base/files.h"
#include "platform/linux/services.h"

namespace pexlo {

TEST(SingleInstance, LaterStartsReachTheFirstOneUntilItEnds)
{
    TemporaryFolder folder;
    // Longer than a socket's address may be.
    auto data = folder / std::string(150, 'r');
    auto first = linux_single_instance(data);
    ASSERT_TRUE(first->claim({}).value());
    EXPECT_EQ(std::filesystem::status(data).permissions(), std::filesystem::perms::owner_all);

    // One comes before anybody listens, and waits.
    auto early =
        std::async(std::launch::async, [&] { return linux_single_instance(data)->claim({"early"}).value(); });
    std::promise<std::vector<std::string>> heard[2];
    int count = 0;
    std::promise<void> refused;
    first->listen([&](std::vector<std::string> arguments) {
        if (count < 2)
            heard[count].set_value(std::move(arguments));
        else if (count == 2)
            refused.set_value(); // it asks again and again
        // Counts 0 and 1 accept, which ends the other claim with false. From the third call on no
        // byte is sent back, so that claim keeps retrying.
        return count++ < 2;
    });
    EXPECT_FALSE(early.get());
    EXPECT_THAT(heard[0].get_future().get(), testing::ElementsAre("early"));
    EXPECT_FALSE(linux_single_instance(data)->claim({"pexlo", "", "pexlo://server/abc"}).value());
    EXPECT_THAT(heard[1].get_future().get(), testing::ElementsAre("pexlo", "", "pexlo://server/abc"));

    EXPECT_TRUE(linux_single_instance(folder / "other")->claim({}).value())
        << "it has nothing to do with this one";

    // One that comes while the first is ending is the next first one.
    auto next = linux_single_instance(data);
    auto claimed = std::async(std::launch::async, [&] { return next->claim({}).value(); });
    // Once refused, next has surely met the held lock before the first one ends.
    refused.get_future().wait();
    first->stop_listening();
    // The lock goes with the object: the end of listening alone would not free it.
    first.reset();
    EXPECT_TRUE(claimed.get());
}

TEST(SingleInstance, SaysWhyThereIsNoLock)
{
    TemporaryFolder folder;
    ASSERT_TRUE(replace_file(folder / "file", ""));
    auto claimed = linux_single_instance(folder / "file" / "data")->claim({});
    ASSERT_FALSE(claimed);
    EXPECT_THAT(claimed.error().message(), testing::HasSubstr("Not a directory"));
}

}
