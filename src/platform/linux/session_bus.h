// The message bus of the person's session, by which the desktop's own programs answer.
#pragma once

#include <memory>
#include <string>

#include <gio/gio.h>

namespace pexlo {

using Bus = std::shared_ptr<GDBusConnection>;

// A connection of our own: the library's shared one ends the whole program with the bus.
Bus connect_to_message_bus(const std::string& address);
// Null where the bus does not run. Nothing is started for it: without it no program speaks there.
Bus connect_to_session_bus();

}
