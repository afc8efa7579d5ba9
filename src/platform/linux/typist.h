#pragma once

#include <cstdint>
#include <memory>

#include "platform/input.h"

namespace pexlo {

class XServer;

// Null where there is no X server, or one that lets nobody type.
std::unique_ptr<Typist> linux_typist(std::uint64_t window);

// An event as if a device had sent it: XCB_KEY_PRESS with a key, XCB_BUTTON_RELEASE with a button, …
void send_device_event(const XServer& server, std::uint8_t type, std::uint8_t detail, int x = 0, int y = 0);

}
