#include "KRVPNTellunShared/NetworkFingerprint.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(NetworkFingerprintTest, TellsNetworksApart) {
    using Gateway = NetworkFingerprint::Gateway;
    const Gateway::Resolved one{"0000000000000001"}, two{"0000000000000002"};
    const NetworkFingerprint home{{"en0", {"fe80::1", "10.0.0.9", "10.0.0.10"}}, {"10.0.0.1", one}};
    EXPECT_EQ(home.description(), "en0 10.0.0.10,10.0.0.9,fe80::1 via 10.0.0.1 (router 0000000000000001)");

    struct {
        const char* what;
        NetworkFingerprint other;
        bool same, equal;
    } cases[] = {
        {"other order", {{"en0", {"10.0.0.10", "fe80::1", "10.0.0.9"}}, {"10.0.0.1", one}}, true, true},
        {"router unknown", {home.host, {"10.0.0.1", Gateway::unresolved}}, true, false},
        {"other router behind the same address", {home.host, {"10.0.0.1", two}}, false, false},
        {"router address", {home.host, {"10.0.0.2", Gateway::unresolved}}, false, false},
        {"interface", {{"en1", home.host.addresses}, home.gateway}, false, false},
        {"one address less", {{"en0", {"10.0.0.10", "10.0.0.9"}}, home.gateway}, false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(home.isSameNetwork(c.other), c.same) << c.what;
        EXPECT_EQ(c.other.isSameNetwork(home), c.same) << c.what;
        EXPECT_EQ(home == c.other, c.equal) << c.what;
    }
}
