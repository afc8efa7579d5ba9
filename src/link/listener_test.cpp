#include "link/listener.h"

#include <future>

#include <gio/gio.h>
#include <gmock/gmock.h>

namespace pexlo {

namespace {

constexpr std::size_t piece = 60'000, frame_head = 4;
constexpr CallerId nobody = 0;

struct AdmittedViewer : testing::Test {
    void SetUp() override
    {
        listener =
            open_listener(
                "127.0.0.1:0",
                {.knocked = [this](CallerId id, auto) { knock.set_value(id); },
                 .left = [this](CallerId id) { id == nobody ? all_done.set_value() : void(gone = true); }})
                .value();
        g_autoptr(GSocketAddress) place =
            g_inet_socket_address_new_from_string("127.0.0.1", listener->port());
        ASSERT_TRUE(g_socket_connect(socket, place, nullptr, nullptr));
        write("GET / HTTP/1.1\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
              "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
        std::string answer;
        while (!answer.ends_with("\r\n\r\n") && read(1))
            answer += received;
        EXPECT_THAT(answer, testing::HasSubstr("s3pPLMBiTxaQ9kYGzzhZRbK+xOo=")); // the example of RFC 6455
        write({"\x81\x81\0\0\0\0?", 7});
        caller = knock.get_future().get();
        listener->admit(caller);
    }
    void TearDown() override
    {
        listener->close();
        g_object_unref(socket);
    }

    void write(std::string_view bytes)
    {
        g_socket_send(socket, bytes.data(), bytes.size(), nullptr, nullptr);
    }
    // False when the line has ended before.
    bool read(std::size_t count)
    {
        received.resize(count);
        for (gssize got = 0; count > 0; count -= static_cast<std::size_t>(got))
            if ((got = g_socket_receive(socket, &*(received.end() - count), count, nullptr, nullptr)) <= 0)
                return false;
        return true;
    }

    GSocket* socket =
        g_socket_new(G_SOCKET_FAMILY_IPV4, G_SOCKET_TYPE_STREAM, G_SOCKET_PROTOCOL_TCP, nullptr);
    std::promise<CallerId> knock;
    std::promise<void> all_done;
    std::atomic<bool> gone = false;
    std::shared_ptr<Listener> listener;
    CallerId caller = 0;
    std::string received;
};

}

TEST_F(AdmittedViewer, GetsAnyAmountWhileItReads)
{
    for (int i = 0; i < 50; ++i) {
        listener->send(caller, std::string(piece, 'x'));
        ASSERT_TRUE(read(piece + frame_head));
    }
    EXPECT_FALSE(gone);
}

TEST_F(AdmittedViewer, IsCutOffWhenAMegabyteWaits)
{
    for (int i = 0; i < 30; ++i)
        listener->send(caller, std::string(piece, 'x'));
    // Whoever is not there is reported at once, and after all that was asked before.
    listener->admit(nobody);
    all_done.get_future().wait();
    EXPECT_TRUE(gone);
}

}
