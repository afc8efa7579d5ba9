#include "platform/single_instance.h"

#include <cstring>
#include <thread>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/clock.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "platform/linux/services.h"
#include "platform/linux/unix_socket.h"

namespace pexlo {

namespace {

constexpr std::size_t most_bytes = 64 * 1024;

void give_up_after(int connection, int seconds)
{
    timeval patience{seconds, 0};
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
}

constexpr auto lock_name = "running.lock", socket_name = "running.socket";

// A lock that ends with its holder, and a socket beside it. Both lie with the data that they guard: every
// start finds them there, whatever its environment.
class LinuxSingleInstance final : public SingleInstance {
public:
    explicit LinuxSingleInstance(Path data) : data_(std::move(data)) {}
    ~LinuxSingleInstance() override { stop_listening(); }

    Result<bool> claim(const std::vector<std::string>& arguments) override
    {
        std::error_code not_made;
        std::filesystem::create_directories(data_, not_made);
        if (not_made)
            return no_lock(not_made.value());
        // Other users stay out: among others, ffmpeg writes the recorded screen and microphone there for all
        // to read.
        std::filesystem::permissions(data_, std::filesystem::perms::owner_all, not_made);
        if (folder_ = Descriptor(open(data_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)); folder_ < 0)
            return no_lock(errno);
        if (lock_ = Descriptor(openat(folder_, lock_name, O_RDWR | O_CREAT | O_CLOEXEC, 0600)); lock_ < 0)
            return no_lock(errno);
        // The other program may be just starting or just ending.
        constexpr Seconds patience(15);
        auto begun = clock_.uptime();
        do {
            if (flock(lock_, LOCK_EX | LOCK_NB) == 0) {
                open_socket();
                return true;
            }
            if (errno != EWOULDBLOCK)
                return no_lock(errno);
            if (hand_over(arguments))
                return false;
        } while (clock_.wait(Milliseconds(50)) && clock_.uptime() - begun < patience);
        return said("Pexlo is running already and does not answer.");
    }

    void listen(std::function<bool(std::vector<std::string>)> on_later_start) override
    {
        if (socket_ < 0)
            return; // said already
        listener_ = std::jthread([this,
                                  on_later_start = std::move(on_later_start)](const std::stop_token& stop) {
            name_thread("pexlo-starts");
            while (!stop.stop_requested()) {
                Descriptor connection(accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC));
                if (connection < 0 && !stop.stop_requested())
                    (void)clock_.wait(Milliseconds(100)); // short of something, which takes time to mend
                if (connection < 0 || !own_users_peer(connection))
                    continue;
                give_up_after(connection, 2);
                // One byte says that they arrived.
                if (auto arguments = receive(connection); arguments && on_later_start(std::move(*arguments)))
                    (void)send(connection, "", 1, MSG_NOSIGNAL);
            }
        });
    }

    void stop_listening() override
    {
        if (socket_ < 0)
            return; // that of another program stays where it is
        listener_.request_stop();
        shutdown(socket_, SHUT_RDWR); // ends the waiting for a connection
        if (listener_.joinable())
            listener_.join();
        unlinkat(folder_, socket_name, 0);
        socket_ = Descriptor();
    }

private:
    std::unexpected<Error> no_lock(int reason) const
    {
        return said(
            fmt::format("Pexlo could not take its lock in {}: {}.", data_.string(), std::strerror(reason)));
    }

    sockaddr_un address() const { return socket_address(folder_, socket_name); }

    void open_socket()
    {
        unlinkat(folder_, socket_name, 0); // of a program that ended without a word
        socket_ = Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        auto address = this->address();
        if (bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
            ::listen(socket_, 8) != 0) {
            log_warning("Later starts of Pexlo cannot reach this one: {}", std::strerror(errno));
            socket_ = Descriptor();
        }
    }

    // Arguments in a row, each ended by a zero byte.
    bool hand_over(const std::vector<std::string>& arguments) const
    {
        Descriptor connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        give_up_after(connection, 10); // of connecting, too
        auto address = this->address();
        if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            return false;
        std::string message;
        for (const auto& argument : arguments)
            message.append(argument).push_back('\0');
        char taken = 0;
        return send(connection, message.data(), message.size(), MSG_NOSIGNAL) ==
                   static_cast<ssize_t>(message.size()) &&
               shutdown(connection, SHUT_WR) == 0 && read(connection, &taken, 1) == 1;
    }

    static std::optional<std::vector<std::string>> receive(int connection)
    {
        std::string message;
        char part[4096];
        ssize_t size;
        while ((size = read(connection, part, sizeof part)) > 0 && message.size() < most_bytes)
            message.append(part, static_cast<std::size_t>(size));
        if (size != 0)
            return std::nullopt;
        std::vector<std::string> arguments;
        for (auto argument : split(message, '\0'))
            arguments.emplace_back(argument);
        if (!arguments.empty())
            arguments.pop_back(); // what follows the last zero byte
        return arguments;
    }

    SystemClock clock_;
    Path data_;
    Descriptor folder_, lock_, socket_;
    std::jthread listener_;
};

}

std::shared_ptr<SingleInstance> linux_single_instance(const Path& data)
{
    return std::make_shared<LinuxSingleInstance>(data);
}

}
