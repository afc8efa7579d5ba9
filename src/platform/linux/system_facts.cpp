/*
 * Tells what computer this is: its names, processor, memory, graphics cards and disks. Each call
 * asks the system afresh, through its text files, the C library, Vulkan or the shared Drives, and
 * nothing is kept between calls. A fact that can't be had comes back empty or as 0, and a card or
 * disk that can't be asked is left out, so callers get no errors.
 */
#include "platform/system_facts.h"

#include <algorithm>
#include <set>
#include <thread>

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysinfo.h>
#include <unistd.h>
#include <vulkan/vulkan.h>

#include "base/files.h"
#include "base/text.h"
#include "platform/drives.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// What stands behind a name and a separator in one of the system's lists, without quotes.
std::string fact(const Path& file, std::string_view name, char separator)
{
    auto text = read_file(file, 4u << 20).value_or("");
    for (auto line : split(text, '\n')) {
        // Only the first separator cuts, so a value may hold more of them. The whole trimmed name
        // must match, and the first such line wins: cpuinfo repeats its lines for each processor.
        auto cut = line.find(separator);
        if (cut == line.npos || trim(line.substr(0, cut)) != name)
            continue;
        auto value = trim(line.substr(cut + 1));
        // The length check keeps a lone quote from counting as both ends.
        if (value.size() >= 2 && value.front() == '"' && value.back() == '"')
            value = value.substr(1, value.size() - 2);
        // Joining the words anew turns padding inside a name into single spaces.
        std::string joined;
        for (auto word : words(value))
            joined.append(joined.empty() ? "" : " ").append(word);
        return joined;
    }
    return "";
}

// Owns the instance, hence no copies: two owners would destroy it twice. Without a usable Vulkan
// it stays null and lists no devices.
struct Vulkan {
    Vulkan()
    {
        VkInstanceCreateInfo wanted = {.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO};
        if (vkCreateInstance(&wanted, nullptr, &instance) != VK_SUCCESS)
            instance = VK_NULL_HANDLE;
    }
    ~Vulkan()
    {
        if (instance)
            vkDestroyInstance(instance, nullptr);
    }
    Vulkan(const Vulkan&) = delete;

    std::vector<VkPhysicalDevice> devices() const
    {
        std::uint32_t count = 0;
        if (!instance || vkEnumeratePhysicalDevices(instance, &count, nullptr) != VK_SUCCESS)
            return {};
        // The first call gave the count, the second fills the list; the count is then what was
        // written, which may be fewer.
        std::vector<VkPhysicalDevice> devices(count);
        vkEnumeratePhysicalDevices(instance, &count, devices.data());
        devices.resize(count);
        return devices;
    }

    VkInstance instance = VK_NULL_HANDLE;
};

class LinuxSystemFacts final : public SystemFacts {
public:
    explicit LinuxSystemFacts(std::shared_ptr<Drives> drives) : drives_(std::move(drives)) {}

    std::string computer_name() override
    {
        // One byte is held back, so a name that is cut short still ends in a zero.
        char name[256] = {};
        gethostname(name, sizeof name - 1);
        return utf8_lossy(name);
    }
    std::string system_name() override { return fact("/etc/os-release", "PRETTY_NAME", '='); }
    std::string processor() override { return fact("/proc/cpuinfo", "model name", ':'); }
    std::uint32_t processor_threads() override { return std::thread::hardware_concurrency(); }
    std::uint64_t memory() override
    {
        struct sysinfo facts;
        // The total is in units of mem_unit bytes: 4194304 units of 4096 are 17179869184 bytes. It
        // is widened first so that the product can't overflow a 32-bit long.
        return sysinfo(&facts) == 0 ? std::uint64_t{facts.totalram} * facts.mem_unit : 0;
    }

    std::vector<GraphicsCard> graphics() override
    {
        std::vector<GraphicsCard> cards;
        // Must outlive the loop, since the device handles belong to its instance.
        Vulkan vulkan;
        for (auto* device : vulkan.devices()) {
            VkPhysicalDeviceProperties facts;
            vkGetPhysicalDeviceProperties(device, &facts);
            auto name = std::string(trim(facts.deviceName));
            // Leaves out renderers that run on the processor, and lists cards of the same name
            // once.
            if (facts.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU || name.empty() ||
                std::ranges::find(cards, name, &GraphicsCard::name) != cards.end())
                continue;
            VkPhysicalDeviceMemoryProperties memory;
            vkGetPhysicalDeviceMemoryProperties(device, &memory);
            // The largest local heap counts, not the sum: heaps of 8 GiB and 256 MiB give 8 GiB.
            std::uint64_t own = 0;
            // A chip that shares the processor's memory has none of its own.
            if (facts.deviceType != VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU)
                for (std::uint32_t i = 0; i < memory.memoryHeapCount; ++i)
                    if (memory.memoryHeaps[i].flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT)
                        own = std::max<std::uint64_t>(own, memory.memoryHeaps[i].size);
            cards.push_back({std::move(name), own});
        }
        return cards;
    }

    std::vector<Disk> disks() override
    {
        std::vector<Disk> disks;
        std::set<dev_t> known; // C: and Z: often lie on one disk
        for (const auto& root : drives_->fixed()) {
            auto native = drives_->to_native(root);
            struct stat place;
            struct statvfs space;
            // The order matters: the device number is valid only after stat, and a second root on
            // a known device is skipped, so the first root names the disk.
            if (!native || stat(native->c_str(), &place) != 0 || !known.insert(place.st_dev).second ||
                statvfs(native->c_str(), &space) != 0)
                continue;
            // Blocks are counted in f_frsize, and f_bavail leaves out those reserved for the
            // superuser.
            disks.push_back({root.substr(0, 2), std::uint64_t{space.f_blocks} * space.f_frsize,
                             std::uint64_t{space.f_bavail} * space.f_frsize});
        }
        return disks;
    }

private:
    std::shared_ptr<Drives> drives_;
};

}

std::shared_ptr<SystemFacts> linux_system_facts(std::shared_ptr<Drives> drives)
{
    return std::make_shared<LinuxSystemFacts>(std::move(drives));
}

}
