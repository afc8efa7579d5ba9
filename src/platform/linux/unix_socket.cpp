/*
 * Reaches sockets through a descriptor of their folder, which keeps the address short however long
 * the folder's path is, and tells whether the process at the other end runs under the same user.
 */
#include "platform/linux/unix_socket.h"

#include <cstring>

#include <fcntl.h>
#include <sys/socket.h>

#include <fmt/format.h>

namespace pexlo {

Descriptor open_socket_folder(const Path& folder)
{
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    return Descriptor(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

sockaddr_un socket_address(int folder, std::string_view name)
{
    sockaddr_un address{.sun_family = AF_UNIX};
    auto path = fmt::format("/proc/self/fd/{}/{}", folder, name);
    // The address starts zeroed and its last byte is left alone, so the path stays terminated.
    std::strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    return address;
}

std::optional<ProcessId> own_users_peer(int connection)
{
    ucred peer{};
    socklen_t size = sizeof peer;
    if (getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != geteuid())
        return std::nullopt;
    return static_cast<ProcessId>(peer.pid);
}

}
