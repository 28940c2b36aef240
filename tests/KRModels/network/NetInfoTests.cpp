#include "KRModels/network/NetInfo.h"

#include <gtest/gtest.h>

namespace kestovane {
namespace {

TEST(NetInfo, ReadsNetworksFromText) {
    struct {
        const char *cidr, *netmask;
        std::size_t length;
    } cases[] = {
        {"192.168.1.77/24", "255.255.255.0", 24},
        {"10.0.0.0/+13", "255.248.0.0", 13},
        {"10.0.0.0/0", "0.0.0.0", 0},
        {"10.0.0.0/40", "255.255.255.255", 32},
        {"fd00::1/68", "ffff:ffff:ffff:ffff:f000:0:0:0", 68},
    };
    for (const auto& [cidr, netmask, length] : cases) {
        const auto info = NetInfo::fromCIDR(cidr);
        ASSERT_TRUE(info) << cidr;
        EXPECT_EQ(info->netmask(), netmask);
        EXPECT_EQ(info->cidr(), length);
    }
    EXPECT_EQ(NetInfo::fromCIDR("192.168.1.77/24")->network(), (platform::Bytes{192, 168, 1, 0}));
    for (const char* text : {"10.0.0.0/8/1", "10.0.0.0", "10.0.0.0/", "10.0.0.0/x", "10.0.0.0/-8", "10.0.0.0/+-8",
                             "10.0.0.300/8", "fd00::x/8"})
        EXPECT_FALSE(NetInfo::fromCIDR(text)) << text;
    EXPECT_FALSE(NetInfo::from("short", "fd00::1", "255.255.255.0"));
}

TEST(NetInfo, ContainsSmallerNetworks) {
    const auto net = [](const char* cidr) { return NetInfo::fromCIDR(cidr).value(); };
    EXPECT_TRUE(net("10.1.0.0/13").contains(net("10.7.3.0/24")));
    EXPECT_FALSE(net("10.1.0.0/13").contains(net("10.8.3.0/24")));
    EXPECT_FALSE(net("10.1.2.0/24").contains(net("10.1.2.0/16")));
    EXPECT_TRUE(net("0.0.0.0/0").contains(net("192.0.2.1/32")));
}

} // namespace
} // namespace kestovane
