#include "platform/network.h"

#include <set>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include "base/files.h"
#include "base/text.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

class LinuxNetwork final : public Network {
public:
    explicit LinuxNetwork(const Path& root) : routes_(root / "proc/net"), adapters_(root / "sys/class/net") {}

    std::vector<NetworkAdapter> connected() override
    {
        std::vector<NetworkAdapter> found;
        for (const auto& name : with_gateway()) {
            auto adapter = adapters_ / name;
            auto address = to_upper(fact(adapter / "address"));
            if (fact(adapter / "type") != ethernet || fact(adapter / "operstate") != "up" ||
                address.size() != 17 || address == "00:00:00:00:00:00")
                continue;
            std::error_code failed;
            bool wireless = std::filesystem::exists(adapter / "phy80211", failed);
            found.push_back({std::move(address), wireless});
        }
        return found;
    }

    std::vector<std::string> addresses() override
    {
        ifaddrs* all = nullptr;
        if (getifaddrs(&all) != 0)
            return {};
        auto leading_out = with_gateway();
        std::vector<std::string> found, inner; // of containers and virtual machines
        for (const auto* one = all; one; one = one->ifa_next) {
            const auto* address = reinterpret_cast<const sockaddr_in*>(one->ifa_addr);
            if (!address || address->sin_family != AF_INET ||
                (one->ifa_flags & (IFF_RUNNING | IFF_LOOPBACK)) != IFF_RUNNING)
                continue;
            char text[INET_ADDRSTRLEN];
            inet_ntop(AF_INET, &address->sin_addr, text, sizeof text);
            (leading_out.contains(one->ifa_name) ? found : inner).emplace_back(text);
        }
        freeifaddrs(all);
        found.insert(found.end(), inner.begin(), inner.end());
        return found;
    }

private:
    static constexpr std::string_view ethernet = "1"; // Wi-Fi too looks like it

    static std::string fact(const Path& file)
    {
        return std::string(trim(read_file(file, 4096).value_or("")));
    }

    // The adapters of all routes that lead anywhere.
    std::set<std::string> with_gateway() const
    {
        std::set<std::string> names;
        auto routes = read_file(routes_ / "route").value_or(""),
             routes6 = read_file(routes_ / "ipv6_route").value_or("");
        // "eth0  00000000  010200C0  0003 …": name, target, gateway
        for (auto line : split(routes, '\n'))
            if (auto parts = words(line);
                parts.size() > 3 && parts[1] == "00000000" && parts[2] != "00000000")
                names.emplace(parts[0]);
        // "0…0 00 0…0 00 fe80…01 … eth0": target, its length, source, its length, gateway, …, name
        std::string none(32, '0');
        for (auto line : split(routes6, '\n'))
            if (auto parts = words(line);
                parts.size() == 10 && parts[0] == none && parts[1] == "00" && parts[4] != none)
                names.emplace(parts[9]);
        return names;
    }

    const Path routes_, adapters_;
};

}

std::shared_ptr<Network> linux_network(const Path& root)
{
    return std::make_shared<LinuxNetwork>(root);
}

}
