#include "platform/local_sockets.h"

#include <atomic>
#include <cstring>
#include <thread>

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include "platform/linux/services.h"
#include "platform/linux/unix_socket.h"

namespace pexlo {

namespace {

using Deadline = std::optional<std::chrono::steady_clock::time_point>;

Deadline after(std::optional<Milliseconds> patience)
{
    return patience ? Deadline(std::chrono::steady_clock::now() + *patience) : std::nullopt;
}

// False when the time is up first. A socket that has ended is ready for everything.
bool await_ready(int socket, short events, Deadline deadline)
{
    while (true) {
        int time = -1;
        if (deadline) {
            auto left = std::chrono::ceil<Milliseconds>(*deadline - std::chrono::steady_clock::now());
            time = static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, INT32_MAX));
        }
        pollfd watched{.fd = socket, .events = events};
        if (int ready = poll(&watched, 1, time); ready >= 0 || errno != EINTR)
            return ready != 0;
    }
}

Descriptor new_socket()
{
    return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

// 0, or why not.
int connect_to(int socket, int folder, std::string_view name)
{
    auto address = socket_address(folder, name);
    return connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 ? 0 : errno;
}

class UnixConnection final : public LocalConnection {
public:
    UnixConnection(Descriptor socket, ProcessId peer) : socket_(std::move(socket)), peer_(peer) {}

    // Null for another user's.
    static std::unique_ptr<LocalConnection> of(Descriptor socket)
    {
        auto peer = own_users_peer(socket);
        return peer ? std::make_unique<UnixConnection>(std::move(socket), *peer) : nullptr;
    }

    std::optional<std::string> read(std::size_t most, std::optional<Milliseconds> patience) override
    {
        auto deadline = after(patience);
        while (await_ready(socket_, POLLIN, deadline)) {
            char bytes[16 * 1024];
            auto size = recv(socket_, bytes, std::min(most, sizeof bytes), 0);
            if (size > 0)
                return std::string(bytes, static_cast<std::size_t>(size));
            if (size == 0 || (errno != EAGAIN && errno != EINTR))
                return std::nullopt;
        }
        return "";
    }

    bool write(std::string_view bytes, Milliseconds patience) override
    {
        auto deadline = after(patience);
        while (!bytes.empty()) {
            auto size = send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (size >= 0)
                bytes.remove_prefix(static_cast<std::size_t>(size));
            else if ((errno != EAGAIN && errno != EINTR) || !await_ready(socket_, POLLOUT, deadline))
                return false;
        }
        return true;
    }

    bool has_ended() override { return await_ready(socket_, POLLRDHUP, after(Milliseconds(0))); }
    ProcessId peer() const override { return peer_; }
    void close() override { shutdown(socket_, SHUT_RDWR); }

private:
    const Descriptor socket_;
    const ProcessId peer_;
};

class UnixListener final : public LocalListener {
public:
    UnixListener(Descriptor folder, std::string name, Descriptor socket)
        : folder_(std::move(folder)), name_(std::move(name)), socket_(std::move(socket))
    {}
    ~UnixListener() override { close(); }

    std::unique_ptr<LocalConnection> accept() override
    {
        while (await_ready(socket_, POLLIN, std::nullopt) && !closed_) {
            Descriptor socket(accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
            if (socket < 0) // short of something, which takes time to mend
                std::this_thread::sleep_for(Milliseconds(100));
            else if (auto connection = UnixConnection::of(std::move(socket)))
                return connection;
        }
        return nullptr;
    }

    void close() override
    {
        // Once only: by the time that it goes, the name may be the next program's.
        if (closed_.exchange(true))
            return;
        unlinkat(folder_, name_.c_str(), 0);
        shutdown(socket_, SHUT_RDWR);
    }

private:
    const Descriptor folder_;
    const std::string name_;
    const Descriptor socket_;
    std::atomic<bool> closed_ = false;
};

class LinuxLocalSockets final : public LocalSockets {
public:
    explicit LinuxLocalSockets(Path runtime) : runtime_(std::move(runtime)) {}

    std::unique_ptr<LocalConnection> connect(std::string_view name) override
    {
        auto socket = new_socket();
        if (connect_to(socket, open_socket_folder(runtime_), name) != 0)
            return nullptr;
        return UnixConnection::of(std::move(socket));
    }

    Result<std::unique_ptr<LocalListener>> listen(std::string_view name) override
    {
        auto folder = open_socket_folder(runtime_);
        std::string file(name);
        // One whose queue is full is busy, not gone.
        if (int failure = connect_to(new_socket(), folder, name); failure == 0 || failure == EAGAIN)
            return word("taken");
        unlinkat(folder, file.c_str(), 0);

        auto socket = new_socket();
        auto address = socket_address(folder, name);
        // Nobody can connect before listen(), and by then only this user may.
        if (bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
            fchmodat(folder, file.c_str(), 0600, 0) != 0 || ::listen(socket, 64) != 0)
            return said(std::string("The socket could not be opened: ") + std::strerror(errno) + ".");
        return std::make_unique<UnixListener>(std::move(folder), std::move(file), std::move(socket));
    }

private:
    const Path runtime_;
};

}

std::shared_ptr<LocalSockets> linux_local_sockets(const Path& runtime)
{
    return std::make_shared<LinuxLocalSockets>(runtime);
}

}
