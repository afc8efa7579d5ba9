// What the sockets in this user's runtime folder have in common.
#pragma once

#include <optional>
#include <string_view>

#include <sys/un.h>

#include "base/files.h"
#include "platform/linux/descriptor.h"
#include "platform/processes.h"

namespace pexlo {

// Made when it is missing.
Descriptor open_socket_folder(const Path& folder);

// By way of the open folder: the whole path may be longer than a socket's address.
sockaddr_un socket_address(int folder, std::string_view name);

// The program at the other end; none when it is another user's.
std::optional<ProcessId> own_users_peer(int connection);

}
