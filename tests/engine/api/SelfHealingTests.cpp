/*
 * Checks how the engine finds a server to use, whether the host asks for it, the engine's own
 * periodic check notices a dead server, or a connect fails. The peer's self-healing settings hold
 * the addresses on offer, and its listeners and faults make it seem dead or unwilling. The outcome
 * is read from the events, which a test must ask for in the order they come.
 */
#include "Network.h"

#include <algorithm>
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using peer::TransportType;

TEST(SelfHealingTest, ACheckFindsTheServerToUse) {
    RIG_OR_SKIP();
    Network network;
    ASSERT_EQ(network.connect(), 1);
    const auto check = [&](bool force) { return network.host([=] { return CheckSelfhealing(force); }); };

    EXPECT_EQ(check(false), 0);
    EXPECT_EQ(event(EngineEventSelfhealingNeedReconnect), "10.1.0.1"); // it still answers

    network.peer->selfHealingSettings.set({{{"vpn.tellun.example", {"10.1.0.9"}}}});
    ASSERT_TRUE(network.peer->listen(TransportType::tcp17000, false));
    // The return value is 0 here as well, so only the event shows that the unforced check found
    // nothing. The forced one below gets the new address.
    EXPECT_EQ(check(false), 0);
    EXPECT_EQ(event(EngineEventSelfhealingFailure), "");
    EXPECT_EQ(check(true), 0);
    EXPECT_EQ(event(EngineEventSelfhealingNeedReconnect), "10.1.0.9");

    network.peer->selfHealingSettings.set({});
    // With no address on offer, the forced check fails in its return value too.
    EXPECT_EQ(check(true), -2);
    EXPECT_EQ(event(EngineEventSelfhealingFailure), "");
    EXPECT_EQ(network.disconnect(), 1);
}

TEST(SelfHealingTest, AServerThatDiesLeadsToAnother) {
    RIG_OR_SKIP();
    for (const TransportType transport : engine::vpn_models::allTransports) {
        SCOPED_TRACE(String(transport));
        // Each transport gets a fresh network, since the round before has closed the peer's
        // listeners.
        Network network;
        network.peer->selfHealingSettings.set({{{"vpn.tellun.example", {"10.1.0.9"}}}});
        ConnectOptions options = network.options();
        options.dynamic_opts.transport = static_cast<ControlTransport>(transport);
        options.dynamic_opts.selfhealing_check_interval = 30;
        network.host([&] {
            HastyClient hasty(options);
            EXPECT_EQ(event(EngineEventSelfhealingStarted), "");
            // Closes the listeners of all transports, so that the server is dead whichever one is
            // tried.
            for (const TransportType each : engine::vpn_models::allTransports)
                ASSERT_TRUE(network.peer->listen(each, false));
            // Equals the check interval set above, so the check falls due at once.
            hasty.clock.advance(30s);
            // The engine waits by the virtual clock, which would stand still while this thread
            // waits for the event. The task keeps it moving until the end of the block.
            const platform::Task<> passing("time", [&](const platform::Context& context) {
                while (!context.done()) hasty.clock.advance(100ms); // a dead server is waited for
            });
            EXPECT_EQ(event(EngineEventSelfhealingNeedReconnect), "10.1.0.9");
        });
        // The client is disconnected by its destructor as the block above ends, and this event
        // follows.
        EXPECT_EQ(event(EngineEventSelfhealingFinished), "");
    }
}

TEST(SelfHealingTest, AFailedConnectAsksOnceForAnotherServer) {
    RIG_OR_SKIP();
    Network network;
    network.peer->selfHealingSettings.set({{{"vpn.tellun.example", {"10.1.0.1"}}}});
    ConnectOptions options = network.options();
    // Only the server's address is wrong. The self-healing API is still reached at the peer's own
    // address, so the connect can succeed after all.
    options.dynamic_opts.server_address = "10.1.0.9"; // nobody is there
    ASSERT_EQ(network.connect(options), 1);
    EXPECT_EQ(event(EngineEventSelfhealingNeedReconnect), "10.1.0.1");
    EXPECT_EQ(network.transferBothWays(), "");
    EXPECT_EQ(network.disconnect(), 1);

    // Counts the "/selfheal" requests of a single connect that fails with this status; the log is
    // cleared first so that earlier ones don't count.
    const auto questionsAfter = [&](int status) {
        network.peer->requests.clear();
        network.peer->faults.set({.status = status});
        EXPECT_EQ(network.connect(), -1);
        const auto all = network.peer->requests.all();
        return std::ranges::count(all, "/selfheal", [](const auto& each) { return each.request.url.path; });
    };
    EXPECT_EQ(questionsAfter(503), 1);
    EXPECT_EQ(questionsAfter(401), 0) << "it is well, and refuses the user";
}
