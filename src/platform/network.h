#pragma once

#include <string>
#include <vector>

namespace pexlo {

struct NetworkAdapter {
    std::string hardware_address; // "0A:1B:2C:3D:4E:5F"
    bool wireless = false;
    bool operator==(const NetworkAdapter&) const = default;
};

class Network {
public:
    virtual ~Network() = default;
    // Cables and radios that lead to other networks now; neither virtual ones nor tunnels.
    virtual std::vector<NetworkAdapter> connected() = 0;
    // This PC's IPv4 addresses without the loopback's; first those on the way to other networks.
    virtual std::vector<std::string> addresses() = 0;
};

}
