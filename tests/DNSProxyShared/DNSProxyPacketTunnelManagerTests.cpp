/*
 * Tests what the manager gives the tunnel: its routes, the address of the filter and the system
 * resolver that it chooses. Hosts and networks are played by subclasses that record requests and
 * answer as told. The choice of a resolver runs on a virtual clock, so that waiting costs no real
 * time.
 */
#include "DNSProxyShared/DNSProxyPacketTunnelManager.h"

#include "NoHost.h"
#include "clock/VirtualClock.h"
#include "platform/Deployment.h"
#include "platform/Dial.h"
#include "platform/Task.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

using namespace kestovane;
using namespace std::chrono_literals;

TEST(DNSProxySettingsTest, OnlyTheBlockersAddressLeadsIntoTheTunnel) {
    const auto settings = DNSProxyPacketTunnelManager().makeTunnelNetworkSettings();
    // In the host's byte order, so that neighbours differ by 1 and masks work on plain numbers.
    // The text has to be a valid address.
    const auto number = [](const std::string& text) { return ntohl(platform::parseIPv4(text)->s_addr); };
    const auto& excluded = settings.ipv4->excludedRoutes;
    const std::uint32_t blocker = number(settings.dns->servers[0]);
    // Both neighbours, an address in the other half of the range, and its two ends.
    for (const std::uint32_t address : {blocker - 1, blocker, blocker + 1, blocker ^ 1u << 31, 0u, ~0u}) {
        const auto covering = std::ranges::count_if(excluded, [&](const auto& route) {
            return (address & number(route.subnetMask)) == number(route.destination);
        });
        // Exactly one route for each other address: no gap, and no overlap either.
        EXPECT_EQ(covering, address == blocker ? 0 : 1) << address;
    }
    // One route for each bit: the n-th holds the addresses that share the first n - 1 bits with
    // the blocker and differ in the next. They add up to 2^31 + ... + 1 = 2^32 - 1, all but one.
    // IPv6 does the same with 128 bits.
    EXPECT_EQ(excluded.size(), 32u);
    EXPECT_EQ(settings.ipv6->excludedRoutes.size(), 128u);
}

TEST(DNSProxySettingsTest, AreAppliedOnceTheHostHasAnswered) {
    struct Host final : NoHost {
        void setTunnelNetworkSettings(std::optional<platform::tunnel::NetworkSettings> settings,
                                      platform::tunnel::Completion completion) override {
            asked = std::move(settings);
            // Answers from another thread, so the manager has to wait for the completion. The
            // answer is read when this runs, not when it is queued.
            answers.async([=, this] { completion(answer); });
        }
        std::optional<platform::tunnel::NetworkSettings> asked;
        // A success, until the test puts in a failure.
        platform::Result<> answer;
        // Declared last and so destroyed first, because its closures read the answer above.
        platform::Queue answers{"answers"};
    } host;
    const DNSProxyPacketTunnelManager manager;
    EXPECT_TRUE(manager.updateTunnelSettings(host));
    EXPECT_EQ(host.asked, manager.makeTunnelNetworkSettings());
    host.answer = platform::fail("refused");
    EXPECT_EQ(manager.updateTunnelSettings(host).error().text(), "refused");
}

TEST(DNSProxyEndpointTest, AnAddressThatWasGivenTakesThePlaceOfTheConfiguredHost) {
    // The server name keeps a configured host name that an address has replaced. A configured
    // address leaves none, and scheme and port stay as they were.
    const struct {
        const char *configured, *given, *serverUrl;
        std::optional<std::string> serverName;
    } cases[] = {
        {"https://filter.example", "", "https://filter.example", {}},
        {"https://filter.example", "192.0.2.9", "https://192.0.2.9", "filter.example"},
        {"https://192.0.2.5", "", "https://192.0.2.5", {}},
        {"https://192.0.2.5", "192.0.2.9", "https://192.0.2.9", {}},
        {"http://192.0.2.5:8080", "192.0.2.5", "http://192.0.2.5:8080", {}},
    };
    for (const auto& [configured, given, serverUrl, serverName] : cases) {
        platform::Deployment deployment;
        deployment.webFilterUrl = configured;
        // Has to be set before the endpoint is made, which takes the configured address from it.
        platform::Deployment::setCurrent(deployment);
        const auto endpoint = DNSProxyPacketTunnelManager().makeFilterEndpoint(TunnelPreferences(), given);
        EXPECT_EQ(endpoint.serverUrl, serverUrl) << configured;
        EXPECT_EQ(endpoint.serverName, serverName) << configured;
    }
}

namespace {

// Answers the manager's questions about the system from its fields, which a test changes between
// choices.
struct Network final : DNSProxyPacketTunnelManager {
    std::vector<std::string> systemDnsServers() const override { return servers; }
    bool resolvesFilterHost(const std::string& server) const override { return server == working; }
    bool canReachServer(const platform::Context&) const override {
        // Attempts count from 1, so a cancelledAt of 0 cancels none.
        if (++asked == cancelledAt) cancel();
        return asked >= reachableFrom;
    }

    std::vector<std::string> servers = {"fe80::1%eth0", "192.0.2.1", "192.0.2.2"};
    std::string working;
    int reachableFrom = 1, cancelledAt = 0;
    std::function<void()> cancel;
    mutable int asked = 0;
};

} // namespace

TEST(DNSProxyResolverTest, TakesOneThroughWhichTheFilterCanBeReached) {
    platform::VirtualClock clock;
    TunnelPreferences preferences;
    const auto choose = [&](Network& network) {
        // Runs in a task, so that this thread can move the clock on until the choice is made.
        platform::Task<std::string> choice("choice", platform::Context(clock), [&](const platform::Context& context) {
            // The context exists only inside the task; its copy cancels this very choice.
            network.cancel = [context] { context.cancel(); };
            return network.getSupportedSystemDNSAddress(context, preferences);
        });
        EXPECT_TRUE(clock.advanceUntil([&] { return choice.isFinished(); }));
        const auto result = choice.wait();
        // Address or error becomes one text, so that both kinds of outcome are compared alike.
        return result ? *result : result.error().text();
    };
    Network network;
    EXPECT_EQ(choose(network), "systemDNSAddressNotFound");
    network.working = "192.0.2.2";
    EXPECT_EQ(choose(network), "192.0.2.2:53");
    // An IPv6 address goes into brackets, which set its colons apart from the one before the port.
    network.working = "fe80::1%eth0";
    EXPECT_EQ(choose(network), "[fe80::1%eth0]:53");
    // Otherwise the attempts of the choice before would count towards the next.
    network.asked = 0;
    network.reachableFrom = 3; // the last attempt
    EXPECT_EQ(choose(network), "[fe80::1%eth0]:53");
    network.asked = 0;
    // One more than the attempts that are made, so the server is never reached.
    network.reachableFrom = 4;
    EXPECT_EQ(choose(network), "ipv6NetworkNotSupported");
    network.asked = 0;
    network.cancelledAt = 3; // which says nothing of the network
    // The third attempt fails here as it did above, but the cancellation decides which error comes
    // out.
    EXPECT_EQ(choose(network), "context canceled");
}
