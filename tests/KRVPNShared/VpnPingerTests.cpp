#include "KRVPNShared/VpnPinger.h"

#include "platform/Channel.h"
#include "rig/Network.h"

#include <cmath>
#include <gtest/gtest.h>

namespace kestovane {
namespace {

using namespace std::chrono_literals;

const auto answering = PingerDestination::ip("127.0.0.1"), silent = PingerDestination::ip("10.8.0.2"),
           unreachable = PingerDestination::ip("198.51.100.1"), unknown = PingerDestination::hostname("nowhere");

/// Knows no name but "here", and takes its time for "slow".
struct Resolver : DNSResolverProtocol {
    platform::Promise<std::vector<std::string>> resolve(const std::string& hostname, double) override {
        using Addresses = std::vector<std::string>;
        if (hostname == "slow") {
            const platform::Promise<Addresses> answer;
            platform::Queue::main().after(500ms, [=] { answer.resolve(); });
            return answer;
        }
        return platform::Promise<Addresses>::settled(hostname == "here" ? Addresses{"127.0.0.1"} : Addresses());
    }
};

struct VpnPingerTest : testing::Test {
    void SetUp() override {
        RIG_OR_SKIP();
        rig::connect(host, "eth0", "10.8.0.1/24", far, "eth0", "10.8.0.2/24");
        far.set("net/ipv4/icmp_echo_ignore_all", "1");
        const PingerDNSResolverInfo info{{{"192.0.2.53", "53"}},
                                         [](const auto&) { return std::make_shared<Resolver>(); }};
        make(info);
    }
    void make(const std::optional<PingerDNSResolverInfo>& info) {
        pinger = host.run([&] { return VpnPinger::create({}, info).value(); });
        pinger->successHandler = [this] { outcomes.tryPut("success"); };
        pinger->failureHandler = [this](const platform::Error& error) { outcomes.tryPut(error.text()); };
    }
    /// What the next handler was told; "" when none was called for a while.
    std::string outcome(platform::Duration wait = 10s) {
        return outcomes.take(platform::Context().withTimeout(wait)).value_or("");
    }
    const rig::Host host, far;
    platform::Channel<std::string> outcomes{100};
    std::shared_ptr<VpnPinger> pinger;
};

TEST_F(VpnPingerTest, ARoundAsksOneDestinationAfterTheOther) {
    struct {
        const char* what;
        std::vector<PingerDestination> destinations;
        int failAfter, retries;
        std::string expected;
    } cases[] = {
        {"the first answers", {answering, silent}, 1, 1, "success"},
        {"the third answers", {silent, unknown, answering}, 3, 3, "success"},
        {"a name", {PingerDestination::hostname("here")}, 1, 1, "success"},
        {"an unknown name, after an answer", {unknown}, 1, 1, "unknownHostError"},
        {"silence", {silent, answering}, 1, 2, "responseTimeout"},
        {"no way there", {silent, unreachable}, 2, 2, "requestError(Network is unreachable)"},
        {"too few echoes to fail", {silent}, 3, 2, ""},
    };
    for (const auto& [what, destinations, failAfter, retries, expected] : cases) {
        SCOPED_TRACE(what);
        ASSERT_TRUE(pinger->startPinging(destinations, {}, 0.3, failAfter, retries));
        EXPECT_EQ(outcome(expected.empty() ? 1s : 10s), expected);
        EXPECT_EQ(outcome(50ms), ""); // one round, one outcome
        pinger->stopPinging();
    }
}

TEST_F(VpnPingerTest, WithoutAResolverTheSystemLooksUpNames) {
    make({});
    // The second has no address, and so gets no echo: not even one to the destination before it.
    ASSERT_TRUE(pinger->startPinging({PingerDestination::hostname("localhost")}, {}, 5, 1, 1));
    EXPECT_EQ(outcome(), "success");
    ASSERT_TRUE(pinger->startPinging({unknown}, {}, 5, 1, 1));
    EXPECT_EQ(outcome(), "addressLookupError");
    EXPECT_EQ(outcome(100ms), "");
}

TEST_F(VpnPingerTest, RoundsFollowOneAnotherUntilItIsStopped) {
    ASSERT_TRUE(pinger->startPinging({silent, answering}, 0.7, 0.3, 2, 2));
    for (int round = 0; round < 3; ++round) EXPECT_EQ(outcome(), "success");
    pinger->stopPinging();
    while (outcomes.tryTake()) {
    }
    EXPECT_EQ(outcome(1s), "");
}

TEST_F(VpnPingerTest, ANameThatTakesLongerThanARoundFailsToo) {
    ASSERT_TRUE(pinger->startPinging({PingerDestination::hostname("slow")}, 0.2, 0.1, 1, 1));
    for (int round = 0; round < 2; ++round) EXPECT_EQ(outcome(), "unknownHostError");
}

TEST_F(VpnPingerTest, RefusesSettingsThatMakeNoSense) {
    struct {
        std::vector<PingerDestination> destinations;
        std::optional<double> interval;
        double timeout;
        int failAfter, retries;
        platform::Error expected;
    } cases[] = {
        {{answering}, 6, 2, 1, 3, VpnPingerError::invalidInterval},
        {{answering}, std::nan(""), 2, 1, 3, VpnPingerError::invalidInterval},
        {{answering}, 1, 0, 1, 3, VpnPingerError::invalidTimeout},
        {{answering}, 1, 0.1, 0, 3, VpnPingerError::invalidFailAfter},
        {{answering}, {}, 0.1, 1, 0, VpnPingerError::invalidPingRetryCount},
        {{}, {}, 0.1, 1, 1, VpnPingerError::noDestinations},
    };
    for (const auto& [destinations, interval, timeout, failAfter, retries, expected] : cases) {
        const auto started = pinger->startPinging(destinations, interval, timeout, failAfter, retries);
        ASSERT_FALSE(started);
        EXPECT_TRUE(started.error().is(expected)) << started.error().text();
    }
}

} // namespace
} // namespace kestovane
