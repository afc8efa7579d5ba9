#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace pexlo {

struct GraphicsCard {
    std::string name;
    std::uint64_t memory; // bytes
};
struct Disk {
    std::string name;       // "C:"
    std::uint64_t size;     // bytes
    std::uint64_t free = 0; // for this user
};

// What this PC is. What is not known is empty or 0.
class SystemFacts {
public:
    virtual ~SystemFacts() = default;
    virtual std::string computer_name() = 0;
    virtual std::string system_name() = 0; // "Debian GNU/Linux 12"
    virtual std::string processor() = 0;
    virtual std::uint32_t processor_threads() = 0;
    virtual std::uint64_t memory() = 0; // bytes
    virtual std::vector<GraphicsCard> graphics() = 0;
    virtual std::vector<Disk> disks() = 0; // the fixed ones, each once
};

}
