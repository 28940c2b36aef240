/*
 * Checks two conversions: a stored profile into a tunnel configuration, and the addresses of a
 * connection into network settings. The profile cases start from one complete profile, spoil a
 * single thing in a copy and compare the error's text with the expected one. The settings case
 * follows one set of addresses into routes and MTU.
 */
#include "KRModels/connection/VpnSettingsKey.h"
#include "PacketTunnel_Tellun/TellunTunnelConfiguration.h"
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"
#include "platform/store/Keychain.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(TunnelConfigurationTest, NamesWhatAProfileLacks) {
    const std::string password = "p";
    // The profile carries only a reference, so the password must really be in the keychain. A
    // reference that leads nowhere is one of the cases below.
    const auto reference =
        platform::store::Keychain::standard()->save("s", "", "a", {password.begin(), password.end()});
    const platform::tunnel::ProviderProtocol whole{.username = "user",
                                                   .passwordReference = *reference,
                                                   .providerConfiguration = {{
                                                       {VpnSettingsKey::serverHostname, "vpn.tellun.example"},
                                                       {VpnSettingsKey::serverTimeout, 10},
                                                       {VpnSettingsKey::workerCount, 2},
                                                       {VpnSettingsKey::selfhealingCheckInterval, 60},
                                                   }}};
    // Changes a copy, so that no case leaks into the next. The second argument refers into that
    // copy's provider configuration and dangles once a change has reset it.
    const auto read = [&](auto change) {
        auto profile = whole;
        change(profile, *profile.providerConfiguration);
        return TellunTunnelConfiguration::from(profile);
    };
    using Failure = TellunTunnelConfigurationError;
    // Unusable counts as missing: an empty username, a reference of two arbitrary bytes, a timeout
    // given as text, and a worker count of 1 << 40, which doesn't fit into 32 bits.
    const std::pair<std::function<void(platform::tunnel::ProviderProtocol&, platform::PropertyMap&)>, platform::Error>
        cases[] = {
            {[](auto& p, auto&) { p.username = ""; }, Failure::missingUsername},
            {[](auto& p, auto&) { p.passwordReference.reset(); }, Failure::missingPassword},
            {[](auto& p, auto&) { p.passwordReference = platform::Bytes{1, 2}; }, Failure::missingPassword},
            {[](auto&, auto& c) { c.erase(VpnSettingsKey::serverHostname); }, Failure::missingServerHostname},
            {[](auto&, auto& c) { c[VpnSettingsKey::serverTimeout] = "10"; }, Failure::missingServerTimeout},
            {[](auto&, auto& c) { c[VpnSettingsKey::workerCount] = std::int64_t(1) << 40; },
             Failure::missingWorkerCount},
            {[](auto& p, auto&) { p.providerConfiguration.reset(); }, Failure::invalidProtocolConfiguration},
        };
    for (const auto& [change, error] : cases) EXPECT_EQ(read(change).error().text(), error.text());

    // Without a server type the profile's 60 comes through, so the 0 below is due to the type
    // alone.
    EXPECT_EQ(read([](auto&, auto&) {})->selfhealingCheckInterval, 60);
    // A bought address must not be healed away.
    EXPECT_EQ(read([](auto&, auto& c) { c[VpnSettingsKey::serverType] = "static"; })->selfhealingCheckInterval, 0);
}

TEST(TunnelNetworkSettingsTest, TakeTheWholeMachineIntoTheTunnel) {
    const auto settings = makeNetworkSettings({"10.8.3.2", 16, "10.8.0.1", 32, 1364}, "192.0.2.1", {"10.8.0.1"}, 1440);
    // Two sizes go in, 1364 along with the addresses and 1440 as the last argument; the first ends
    // up in the settings.
    EXPECT_EQ(settings.mtu, 1364);
    // ASSERT, because the lines below index the routes and would read past the end of a shorter
    // list.
    ASSERT_EQ(settings.ipv4->includedRoutes.size(), 2u);
    EXPECT_EQ(settings.ipv4->includedRoutes[0].destination, "10.8.0.0");
    EXPECT_EQ(settings.ipv4->includedRoutes[0].subnetMask, "255.255.0.0");
    EXPECT_EQ(settings.ipv4->includedRoutes[1], platform::tunnel::IPv4Route::defaultRoute());
    // No IPv6 address goes in, yet the route is needed: without it IPv6 traffic would keep to the
    // machine's own route, past the tunnel.
    EXPECT_EQ(settings.ipv6->includedRoutes, std::vector{platform::tunnel::IPv6Route::defaultRoute()});
    // Text that isn't an address comes back unchanged, so the result doesn't tell a caller that
    // nothing was masked.
    EXPECT_EQ(networkAddress("not an address", 8), "not an address");
}
