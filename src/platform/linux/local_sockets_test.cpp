#include "platform/local_sockets.h"

#include <future>

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "platform/linux/services.h"
#include "platform/linux/unix_socket.h"

namespace pexlo {

namespace {

class LocalSocketsTest : public testing::Test {
protected:
    TemporaryFolder temporary;
    Path folder = temporary / std::string(120, 'x'); // longer than a socket's address
    std::shared_ptr<LocalSockets> sockets = linux_local_sockets(folder);
};

}

TEST_F(LocalSocketsTest, BytesPassUntilOneEndLeaves)
{
    EXPECT_FALSE(sockets->connect("game"));
    auto listener = *sockets->listen("game");
    using std::filesystem::perms;
    EXPECT_EQ(status(folder / "game").permissions(), perms::owner_read | perms::owner_write);
    auto near = sockets->connect("game");
    auto far = listener->accept();
    EXPECT_EQ(far->peer(), static_cast<ProcessId>(getpid()));

    EXPECT_EQ(far->read(4, Milliseconds(0)), "");
    EXPECT_FALSE(far->write(std::string(16 << 20, 'x'), Milliseconds(1))) << "nobody reads it";
    EXPECT_TRUE(near->write("hello", Seconds(60)));
    EXPECT_FALSE(far->has_ended());
    near->close();
    EXPECT_TRUE(far->has_ended());
    EXPECT_EQ(far->read(4, std::nullopt), "hell");
    EXPECT_EQ(far->read(4, std::nullopt), "o");
    EXPECT_EQ(far->read(4, std::nullopt), std::nullopt);
    EXPECT_FALSE(far->write("no signal for this", Seconds(60)));
}

TEST_F(LocalSocketsTest, ClosingEndsWhatWaits)
{
    auto listener = *sockets->listen("game");
    auto near = sockets->connect("game");
    auto far = listener->accept();
    auto accepted = std::async(std::launch::async, [&] { return listener->accept(); });
    auto read = std::async(std::launch::async, [&] { return far->read(1, std::nullopt); });
    listener->close();
    far->close();
    EXPECT_FALSE(accepted.get());
    EXPECT_EQ(read.get(), std::nullopt);
}

TEST_F(LocalSocketsTest, OnlyAnAbandonedNameIsTakenOver)
{
    {
        auto open_folder = open_socket_folder(folder);
        auto address = socket_address(open_folder, "game");
        Descriptor abandoned(socket(AF_UNIX, SOCK_STREAM, 0));
        ASSERT_EQ(bind(abandoned, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    auto listener = sockets->listen("game");
    ASSERT_TRUE(listener);
    EXPECT_EQ(sockets->listen("game").error(), word("taken").error());
    EXPECT_TRUE(sockets->connect("game"));
}

}
