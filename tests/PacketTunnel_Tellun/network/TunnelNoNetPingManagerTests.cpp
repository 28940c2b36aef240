/*
 * Checks the rounds of pings and lookups that tell whether a tunnel still carries traffic. The
 * fixture wires a manager to a virtual clock, a reachability that can be switched and a Reports
 * delegate that notes each report with its second. Advancing the clock starts the rounds: the
 * first after 5 seconds, then one every 15. The dispatcher and the resolver are fakes that answer
 * at once, except in the last test, which sends real packets through a rig tunnel. A round makes
 * three checks, two fixed addresses and one found by a lookup, and one answer is enough.
 */
#include "PacketTunnel_Tellun/network/TunnelNoNetPingManager.h"

#include "PacketTunnel_Tellun/network/UDPSessionDNSResolver.h"
#include "Released.h"
#include "clock/VirtualClock.h"
#include "peer/dns/Resolver.h"
#include "platform/Deployment.h"
#include "platform/network/InterfaceUdpSession.h"
#include "rig/Tunnel.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <random>

namespace kestovane {

using namespace std::chrono_literals;
using namespace VantoNetworking;
using platform::Context;
using platform::Result;

namespace {

struct FakeReachability : ReachabilityManagerProtocol {
    // The delegate is dropped, so the manager learns of a change only by asking.
    void setDelegate(std::weak_ptr<ReachabilityManagerDelegate>) override {}
    bool isReachable() const override { return reachable; }
    bool isReachableOnEthernetOrWiFi() const override { return reachable; }
    bool isReachableOnCellular() const override { return false; }
    // Atomic because it is switched in the middle of a round as well as from the test.
    std::atomic<bool> reachable = true;
};

/// Answers in `seconds`, or not at all.
struct FakeDispatcher : AsyncPingerDispatcher {
    explicit FakeDispatcher(std::function<std::optional<double>(const std::string& address)> answer)
        : AsyncPingerDispatcher(0, {}), answer(std::move(answer)) {}
    Result<PingResult> ping(const Config& with, const Context&, std::optional<double>) override {
        // The name given to _tunnelStarted must reach the pings, or they could leave outside the
        // tunnel.
        EXPECT_EQ(with.socketBindToInterface, "tun0");
        PingResponse response;
        if (auto seconds = answer(with.destination.host))
            response.duration = *seconds;
        else
            response.error = PingError::responseTimeout;
        return PingResult({response}, 1, 1);
    }
    const std::function<std::optional<double>(const std::string&)> answer;
};

struct FakeResolver : DNSResolverProtocol {
    explicit FakeResolver(Result<std::vector<std::string>> result) : result(std::move(result)) {}
    platform::Promise<std::vector<std::string>> resolve(const std::string&, double) override {
        return platform::Promise<std::vector<std::string>>::settled(result);
    }
    const Result<std::vector<std::string>> result;
};

TunnelNoNetPingManager::DNSResolver resolving(const Result<std::vector<std::string>>& to) {
    return {{{{"10.8.0.2", "53"}}, [to](const PingerDNS&) { return std::make_shared<FakeResolver>(to); }}};
}

/// What the checks reported, with the time.
struct Reports : TunnelNoNetPingDelegate {
    explicit Reports(platform::VirtualClock& clock) : clock(clock) {}
    void noNetDetected(const std::vector<platform::Error>& with) override {
        std::string errors;
        for (const auto& error : with) errors += " " + error.text();
        add("lost:" + errors);
    }
    void noNetCheckSuccessful() override { add("fine"); }
    // onReport runs with the mutex held, so it must not call take or count, which lock the same
    // mutex.
    void add(const std::string& what) {
        std::lock_guard guard(mutex);
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(clock.now() - start).count();
        texts.push_back(fmt::format("{} s {}", seconds, what));
        if (onReport) onReport();
    }
    std::vector<std::string> take() {
        std::lock_guard guard(mutex);
        return std::exchange(texts, {});
    }
    std::size_t count() {
        std::lock_guard guard(mutex);
        return texts.size();
    }

    platform::VirtualClock& clock;
    // Needs clock to be initialised, so it has to be declared after it.
    const platform::Instant start = clock.now();
    std::function<void()> onReport;
    std::mutex mutex;
    std::vector<std::string> texts;
};

struct TunnelNoNetPingManagerTest : testing::Test {
    using Texts = std::vector<std::string>;

    void start(std::shared_ptr<AsyncPingerDispatcher> dispatcher, TunnelNoNetPingManager::DNSResolver resolver) {
        // The new manager is made before the old one is destroyed, when a test starts several in a
        // row.
        manager = std::make_unique<TunnelNoNetPingManager>(
            reachability, std::move(resolver), std::move(dispatcher), reports,
            TunnelNoNetPingManager::Handlers{.noNetCheckCompletedHandler = [this](auto& round) { last = round; }},
            clock);
        manager->_tunnelStarted("tun0");
    }
    void start(std::function<std::optional<double>(const std::string&)> answer) {
        start(std::make_shared<FakeDispatcher>(std::move(answer)), resolving(Texts{"192.0.2.77"}));
    }

    // Members are destroyed in reverse order: the manager goes first, while the clock, the reports
    // and last, which its handler writes to, still exist.
    platform::VirtualClock clock;
    std::shared_ptr<FakeReachability> reachability = std::make_shared<FakeReachability>();
    std::shared_ptr<Reports> reports = std::make_shared<Reports>(clock);
    VPNNoNetCheckRoundResult last;
    std::unique_ptr<TunnelNoNetPingManager> manager;
};

TEST_F(TunnelNoNetPingManagerTest, OneAnswerIsEnough) {
    // 12.5 ms are reported as 13. The one address that answers is the second check, so the first
    // and the third count as failed.
    start([](const std::string& address) { return address == "192.0.2.1" ? std::optional(0.0125) : std::nullopt; });
    clock.advance(36s);
    EXPECT_EQ(reports->take(), (Texts{"5 s fine", "20 s fine", "35 s fine"}));
    EXPECT_EQ(last.totalPings, 3);
    EXPECT_EQ(last.failedPings, 2);
    EXPECT_EQ(last.successfulLatenciesMs, std::vector<std::int64_t>{13});
    ASSERT_EQ(last.results.size(), 3u);
    EXPECT_EQ(last.results[0].destination, VPNNoNetCheckDestination::google);
    EXPECT_EQ(last.results[0].packetLossPct, 100);
    EXPECT_EQ(last.results[1].destination, VPNNoNetCheckDestination::cloudflare);
    EXPECT_EQ(last.results[1].latencyMs, 13);
}

TEST_F(TunnelNoNetPingManagerTest, NoAnswerAtAllIsALoss) {
    using Resolver = std::shared_ptr<DNSResolverProtocol>;
    // Two pings time out in each case; what varies is the third error, from the lookup. An empty
    // answer, a failed query, no server at all and an exception while the resolver is made must
    // each end as an error of the round, not stop it.
    struct {
        TunnelNoNetPingManager::DNSResolver resolver;
        std::string lastError;
    } cases[] = {
        {resolving(Texts{"192.0.2.77"}), "responseTimeout"},
        {resolving(Texts{}), "noIPs"},
        {resolving(platform::fail(UDPSessionDNSResolverError::queryTimeout)), "queryTimeout"},
        {{}, "noDNSServer"},
        {{{{{"10.8.0.2", "53"}}, [](auto&) -> Resolver { throw std::runtime_error("no thread left"); }}},
         "no thread left"},
    };
    auto silent = std::make_shared<FakeDispatcher>([](auto&) { return std::nullopt; });
    for (const auto& [resolver, lastError] : cases) {
        // The clock runs on from case to case, so new reports are needed to count from zero again.
        // They must be in place before start, which hands them to the manager.
        reports = std::make_shared<Reports>(clock);
        start(silent, resolver);
        clock.advance(5s);
        EXPECT_EQ(reports->take(), Texts{"5 s lost: responseTimeout responseTimeout " + lastError});
    }
}

TEST_F(TunnelNoNetPingManagerTest, WithoutAPhysicalNetworkNothingIsReportedAndItsReturnIsNoticed) {
    start([this](auto&) {
        // The limit of 30 seconds matters: without it the round at 65 s would switch the network
        // off again and its loss would stay unreported.
        if (clock.now() - reports->start < 30s) reachability->reachable = false; // in the middle of a round
        return std::nullopt;
    });
    clock.advance(60s);
    EXPECT_EQ(reports->take(), Texts{});
    // The round ran to its end and was counted, although nothing was reported.
    EXPECT_EQ(last.totalPings, 3);

    reachability->reachable = true; // and nobody tells the checks
    clock.advance(15s);
    EXPECT_THAT(reports->take(), testing::ElementsAre(testing::StartsWith("65 s lost")));
}

TEST_F(TunnelNoNetPingManagerTest, AWorkingTunnelThatLosesPacketsIsNeverLost) {
    // The fixed seed gives the same numbers on every run. With one ping in 20 lost, all three of a
    // round would fail about once in 8,000 rounds, and 200 are run.
    std::mt19937 random(1);
    int lost = 0;
    start([&](auto&) -> std::optional<double> {
        if (random() % 20 != 0) return 0.02;
        ++lost;
        return std::nullopt;
    });
    ASSERT_TRUE(clock.advanceUntil([&] { return reports->count() == 200; }));
    // The answers use random and lost by reference, and the manager outlives both as a member of
    // the fixture, so it has to stop before the test ends.
    manager->_stop();
    for (const std::string& report : reports->take()) EXPECT_TRUE(report.ends_with("fine")) << report;
    // About 30 losses are to be expected in 600 pings; this makes sure that there were some to
    // survive.
    EXPECT_GT(lost, 10);
}

TEST_F(TunnelNoNetPingManagerTest, IsReleasedFromItsOwnCall) {
    // The manager is destroyed inside its own first report. In the 60 seconds that follow no other
    // may come, and its share of the reachability must be released.
    reports->onReport = [this] { manager.reset(); };
    start([](auto&) { return 0.01; });
    clock.advance(60s);
    EXPECT_EQ(reports->take(), Texts{"5 s fine"});
    waitUntilReleased(reachability);
}

/// Real pings and lookups through a tunnel; only the time between the rounds is virtual.
TEST_F(TunnelNoNetPingManagerTest, TellsAWorkingTunnelFromOneThatSwallowsAll) {
    RIG_OR_SKIP();
    rig::Host client, server;
    // Declared before the tunnel, whose packet function refers to it until the tunnel is gone.
    std::atomic<bool> swallows = false;
    rig::Tunnel tunnel(client, "10.8.0.1/24", server, "10.8.0.2/24", [&](platform::Bytes packet) {
        return swallows ? std::vector<platform::Bytes>() : rig::Tunnel::passAll(std::move(packet));
    });
    const auto& deployment = platform::Deployment::current();
    // The server takes on the pinged addresses itself, so the pings are answered without any
    // outside network.
    for (const std::string& address :
         {deployment.googlePingAddress, deployment.cloudflarePingAddress, std::string("192.0.2.77")})
        server.ip("addr add " + address + "/32 dev lo");
    client.ip("route add default dev tun0");
    auto dns = server.run([] {
        return std::move(*peer::Resolver::start(
            [](auto& query, auto&) { return std::vector{peer::addressFor(query.message, "192.0.2.77")}; }, "10.8.0.2",
            53));
    });

    // Started inside the client, so that pings and lookups use its tun0.
    client.run([&] {
        start(
            std::make_shared<AsyncPingerDispatcher>(8, [] { return std::make_shared<LazyAsyncPingerThreadHandler>(); }),
            {{{{"10.8.0.2", "53"}}, [](const PingerDNS& server) {
                  return std::make_shared<UDPSessionDNSResolver>(
                      server.dns, server.port,
                      [](auto& host, auto& port) { return platform::openUdpSession("tun0", host, port); },
                      KRLogger(platform::Bundle::main()));
              }}});
    });
    ASSERT_TRUE(clock.advanceUntil([&] { return reports->count() == 10; }));
    for (const std::string& report : reports->take()) EXPECT_TRUE(report.ends_with("fine")) << report;
    EXPECT_EQ(last.failedPings, 0);

    // Ten rounds are done and the next waits for the virtual clock, so the switch falls between
    // two rounds.
    swallows = true;
    ASSERT_TRUE(clock.advanceUntil([&] { return reports->count() == 1; }));
    // The lookup goes through the same tunnel, so the third check already fails at its query and
    // never gets to a ping.
    EXPECT_THAT(reports->take().front(), testing::EndsWith("lost: responseTimeout responseTimeout queryTimeout"));
}

} // namespace

} // namespace kestovane
