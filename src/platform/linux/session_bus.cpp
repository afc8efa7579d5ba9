/*
 * Opens private connections to a message bus, at a given address or at the one that the
 * environment names for the session, and gives null where none can be made.
 */
#include "platform/linux/session_bus.h"

#include <cstdlib>

namespace pexlo {

Bus connect_to_message_bus(const std::string& address)
{
    constexpr auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    auto* connection =
        g_dbus_connection_new_for_address_sync(address.c_str(), flags, nullptr, nullptr, nullptr);
    if (!connection)
        return nullptr;
    // The last owner closes the connection before dropping its reference, so the bus sees it leave
    // at once.
    return Bus(connection, [](GDBusConnection* connection) {
        g_dbus_connection_close_sync(connection, nullptr, nullptr);
        g_object_unref(connection);
    });
}

Bus connect_to_session_bus()
{
    const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS");
    const char* runtime = std::getenv("XDG_RUNTIME_DIR");
    // A runtime folder of /run/user/1000 gives unix:path=/run/user/1000/bus.
    return address   ? connect_to_message_bus(address)
           : runtime ? connect_to_message_bus(std::string("unix:path=") + runtime + "/bus")
                     : nullptr;
}

}
