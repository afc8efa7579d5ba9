#include "platform/network.h"

#include <gmock/gmock.h>

#include "platform/linux/services.h"

namespace pexlo {

TEST(Network, KnowsTheAdaptersThatLeadToOtherNetworks)
{
    TemporaryFolder root;
    auto adapter = [&](const std::string& name, const std::string& type, const std::string& state,
                       const std::string& address) {
        auto folder = root.path() / "sys/class/net" / name;
        ASSERT_TRUE(replace_file(folder / "type", type + "\n"));
        ASSERT_TRUE(replace_file(folder / "operstate", state + "\n"));
        ASSERT_TRUE(replace_file(folder / "address", address + "\n"));
    };
    adapter("eth0", "1", "up", "0a:00:00:00:00:01");
    adapter("wlan0", "1", "up", "0a:00:00:00:00:02");
    std::filesystem::create_directory(root / "sys/class/net/wlan0/phy80211");
    adapter("eth1", "1", "down", "0a:00:00:00:00:03");
    adapter("tun0", "65534", "up", "");
    adapter("docker0", "1", "up", "0a:00:00:00:00:04"); // no gateway
    ASSERT_TRUE(replace_file(root / "proc/net/route", "Iface\tDestination\tGateway \tFlags\n"
                                                      "eth0\t00000000\t010200C0\t0003\n"
                                                      "eth0\t000200C0\t00000000\t0001\n"
                                                      "eth1\t00000000\t010200C0\t0003\n"
                                                      "tun0\t00000000\t010200C0\t0003\n"
                                                      "docker0\t000011AC\t00000000\t0001\n"));
    ASSERT_TRUE(
        replace_file(root / "proc/net/ipv6_route",
                     "00000000000000000000000000000000 00 00000000000000000000000000000000 00 "
                     "fe800000000000000000000000000001 00000064 00000001 00000000 00000003    wlan0\n"));
    EXPECT_THAT(linux_network(root.path())->connected(),
                testing::ElementsAre(NetworkAdapter{"0A:00:00:00:00:01", false},
                                     NetworkAdapter{"0A:00:00:00:00:02", true}));
}

}
