/*
 * Puts the tunnel manager through starts, pauses, resumes, losses, sleep and stops over a scripted
 * engine and a fake system, and checks where the traffic ends up. A test sets what the engine or
 * the system will answer, gives a command or moves the machine to another network, and then lets
 * the virtual clock run. Commands return before their work is done, so a check needs traffic(), a
 * clock step or a promise in front of it. Hooks put in engine.during run inside the engine's
 * calls, which lets an event fall into the middle of a connect or reconnect. Cases that end the
 * process run as death tests and are told apart by exit status and stderr.
 */
#include "TunnelFixture.h"

#include "KRModels/connection/VpnSettingsKey.h"

#include <random>

namespace kestovane {

using testing::AllOf;
using testing::Contains;
using testing::Pair;

struct TunnelManagerTest : TunnelFixture {};

// MARK: start

TEST_F(TunnelManagerTest, AStartedTunnelCarriesTheTrafficAndIsWatchedOver) {
    // Set to something other than the expected tcp443, so the last check fails if the start leaves
    // the preference alone.
    preferences->lastUsedTellunControlTransport.set(ControlTransportPreference::quic);
    engine.linkMTU = 1410;
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_TRUE(pinger->isRunning);
    EXPECT_TRUE(sdnManager->isRunning);
    EXPECT_THAT(engine.options(), AllOf(Contains(Pair("username", "user")), Contains(Pair("password", "password")),
                                        Contains(Pair("server_address", "192.0.2.1")), Contains(Pair("transport", "3")),
                                        Contains(Pair("link_mtu", "1410"))));
    // The tunnel's MTU is the measured link's less 76, so 1410 gives 1334 here.
    EXPECT_EQ(system->settings()->mtu, 1410 - 76);
    EXPECT_EQ(preferences->lastUsedTellunControlTransport.get(), ControlTransportPreference::tcp443);
}

TEST_F(TunnelManagerTest, AFailedStartIsReportedNoSoonerThanAfter5Seconds) {
    const auto begun = clock.now();
    // The clock is virtual: the 5 seconds that a failed start holds its answer back cost the test
    // no real time.
    engine.connectResult = -1;
    EXPECT_EQ(start(), "Failed to connect");
    EXPECT_GE(clock.now() - begun, 5s);

    // Now the connect itself succeeds, and the start fails at a later step. The session must then
    // be closed again, or the engine would stay connected under a tunnel reported as failed.
    engine.connectResult = 1;
    engine.isNetworkAvailable = 2;
    EXPECT_EQ(start(), "Network is unavailable");
    EXPECT_FALSE(engine.isConnected);
    engine.isNetworkAvailable = 1;
    // The system refuses one request for network settings. Its own error text becomes the start's,
    // and the engine must again be left disconnected.
    system->failures = 1;
    EXPECT_EQ(start(), "refused");
    EXPECT_FALSE(engine.isConnected);

    system->configuration.username.reset();
    EXPECT_EQ(start(), "Failed to create tunnel configuration");
}

// MARK: pause

TEST_F(TunnelManagerTest, APauseEndsByItselfOrByCommand) {
    start();
    manager->pauseVPN(60);
    EXPECT_EQ(traffic(), "direct");
    EXPECT_FALSE(pinger->isRunning);
    // The date falls back by two hours in the middle of the pause. A pause measured by the date
    // alone would now last 7260 seconds; it has to end after 60 seconds of the clock.
    clock.setDate(clock.date() + -7200.); // which makes it no longer
    clock.advance(60s);
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_TRUE(pinger->isRunning);

    preferences->isWebContentBlockerEnabled.set(true);
    preferences->webContentBlockerCategories.set(4);
    manager->pauseVPN(3600);
    EXPECT_EQ(traffic(), "direct, names filtered");
    manager->resumeVPN();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_TRUE(engine.isFiltering);
    // Two pauses and two resumes have passed by now, the first pair without the filter, and they
    // may cost one flush between them.
    EXPECT_EQ(system->flushes, 1);

    engine.dnsTunOn = 2; // the filter does not start: its settings go too
    manager->pauseVPN(3600);
    EXPECT_EQ(traffic(), "direct");
    // No command comes between this and the next check, so the manager has to try the filter again
    // of its own accord during the pause.
    engine.dnsTunOn = 0; // after a sign-in, say
    EXPECT_EQ(traffic(), "direct, names filtered");
}

TEST_F(TunnelManagerTest, APauseHasItsEndAlsoOnAFullDisk) {
    start();
    manager->pauseVPN(60);
    EXPECT_EQ(traffic(), "direct");
    // Wiping both stored values leaves the running manager's memory as the one place that still
    // knows the pause's end. The tunnel must come back after 60 seconds all the same.
    preferences->isVpnPaused.set(false); // nothing could be kept
    preferences->pauseVpnEndDateTimeInterval.set(std::nullopt);
    clock.advance(60s);
    EXPECT_EQ(traffic(), "vpn");

    manager->pauseVPN(3600);
    EXPECT_EQ(traffic(), "direct");
    // The end is captured by value while the pause is on, and written back at whatever engine call
    // the resume makes. A resume that trusted the stored value afterwards would find itself paused
    // again.
    engine.during = [this, end = preferences->pauseVpnEndDateTimeInterval.get()](const auto&) {
        preferences->pauseVpnEndDateTimeInterval.set(end); // nothing could be removed
    };
    manager->resumeVPN();
    EXPECT_EQ(traffic(), "vpn");
    engine.during = [](const auto&) {};
}

TEST_F(TunnelManagerTest, AFailedPauseIsNoPause) {
    start();
    // One refused request is enough, as a pause has to change the system's network settings. The
    // old state must then stay whole: traffic in the tunnel, pinger running, no pause stored, and
    // the user told why.
    system->failures = 1;
    manager->pauseVPN(60);
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(system->obstacles(), "it can't be paused: refused");
    EXPECT_TRUE(pinger->isRunning);
    EXPECT_FALSE(pauseManager->isVpnPaused());
}

TEST_F(TunnelManagerTest, AResumeLetsNothingOutUntilItIsConnected) {
    // The second case gives the pause before the start, so the resume has to make the first
    // connection instead of renewing an earlier one.
    for (const bool wasConnected : {true, false}) {
        SCOPED_TRACE(wasConnected ? "after a connection" : "after a start that was paused before it connected");
        if (!wasConnected) manager->pauseVPN(3600);
        start();
        if (wasConnected) manager->pauseVPN(3600);
        ASSERT_EQ(traffic(), "direct");
        // Keeps the engine from connecting for a while, so that the loop below has some seconds of
        // the unconnected state to look into.
        engine.failures = 4;
        platform::Promise<> resumed(clock);
        // The answer comes once the pause is over, which may be well before there is a connection;
        // the loop below covers the time between the two.
        manager->resumeVPN([resumed] { resumed.resolve(); });
        ASSERT_TRUE(clock.advanceUntil([&] { return resumed.isSettled(); }, 1s));
        while (!engine.isConnected) {
            // Without settings the system would send traffic past the tunnel. They must be in
            // place from the resume's answer until the engine is connected.
            ASSERT_TRUE(system->settings());
            ASSERT_FALSE(manager->isPaused());
            clock.advance(1s);
        }
        EXPECT_EQ(traffic(), "vpn");
    }
}

TEST_F(TunnelManagerTest, AResumeThatTheMachineRefusesIsNone) {
    start();
    manager->pauseVPN(3600);
    // Called for its waiting alone: the pause must be in force before the failures are set, or its
    // own request would use one of them up.
    traffic();
    // A single refusal would not do, since the resume asks a second time with other settings; both
    // requests have to fail for it to be given up.
    system->failures = 2; // without DNS servers, too
    platform::Promise<> answered(clock);
    manager->resumeVPN([answered] { answered.resolve(); });
    // The completion is called for a refused resume as well, so a caller never waits in vain; the
    // failure shows in isPaused() and in what the user is told.
    ASSERT_TRUE(clock.advanceUntil([&] { return answered.isSettled(); }, 1s));
    EXPECT_TRUE(manager->isPaused());
    EXPECT_EQ(system->obstacles(), "it can't be resumed: refused");
    EXPECT_EQ(traffic(), "vpn"); // the next attempt
}

TEST_F(TunnelManagerTest, TheContentBlockerOfAPauseFollowsTheMachineToAnotherNetwork) {
    preferences->isWebContentBlockerEnabled.set(true);
    preferences->webContentBlockerCategories.set(4);
    start();
    manager->pauseVPN(3600);
    moveTo(networkOf("192.168.1.20"));
    EXPECT_EQ(traffic(), "direct, names filtered");
    // Losing the network and coming back to the same one must keep the running filter, so tunOn
    // stays at one call. An address from another network makes it two.
    moveTo(std::nullopt);
    moveTo(networkOf("192.168.1.20"));
    EXPECT_EQ(traffic(), "direct, names filtered");
    EXPECT_EQ(engine.calls("tunOn"), 1);
    moveTo(networkOf("172.16.0.4"));
    EXPECT_EQ(traffic(), "direct, names filtered");
    EXPECT_EQ(engine.calls("tunOn"), 2);
}

TEST_F(TunnelManagerTest, AResumeMeasuresTheLinkOnlyInAnotherNetworkAndAfterAFailure) {
    system->configuration.providerConfiguration->emplace(VpnSettingsKey::tunMTU, 1390);
    // Goes through a whole pause and returns the link MTU that the engine was given for the
    // connection after it.
    const auto resume = [&] {
        manager->pauseVPN(3600);
        EXPECT_EQ(traffic(), "direct");
        manager->resumeVPN();
        EXPECT_EQ(traffic(), "vpn");
        return engine.options().at("link_mtu");
    };
    // Without an address in the profile the server's name is looked up, so lookUpServer decides
    // where a start or resume goes.
    system->configuration.providerConfiguration->erase(VpnSettingsKey::serverIP);
    lookUpServer = [] { return "192.0.2.9"; };
    start();
    lookUpServer = [] { return "192.0.2.1"; };
    EXPECT_EQ(resume(), "1390"); // it is given for any server
    engine.linkMTU = 1410;
    manager->pauseVPN(3600);
    traffic();
    // The network changes while the tunnel is paused, so the resume can't go by the old value and
    // has to measure: 1410.
    moveTo(networkOf("172.16.0.4"));
    manager->resumeVPN();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.options().at("link_mtu"), "1410");

    // The link is now narrower, but neither network nor server has changed, so the resume still
    // passes 1410. The new value shows up once a reconnect has failed and the client is restarted.
    engine.linkMTU = 1400;
    EXPECT_EQ(resume(), "1410");
    engine.reconnectResult = -1;
    manager->reconnectTunnel();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.options().at("link_mtu"), "1400");

    engine.reconnectResult = 1;
    engine.isNetworkAvailable = 2; // for the reconnect, which has measured
    // The link changes to 1420 after the reconnect has measured 1400. The connect that follows the
    // failed reconnect must pass 1420, which shows that it measured again instead of reusing the
    // reconnect's figure.
    engine.during = [this](const auto& function) {
        if (function == "reconnect") engine.linkMTU = 1420;
        if (function == "connect") engine.isNetworkAvailable = 1;
    };
    manager->reconnectTunnel();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.options().at("link_mtu"), "1420");
}

TEST_F(TunnelManagerTest, ALinkMTUCountsForTheNetworkAndTheServerThatAcceptedASession) {
    system->configuration.providerConfiguration->erase(VpnSettingsKey::serverIP);
    // Starts without waiting for the answer. A failed start is reported after 5 seconds at the
    // earliest, so after 4 the failure has happened and is still unreported.
    const auto connectTo = [this](const std::optional<std::string>& address, int result) {
        lookUpServer = [address] { return address; };
        engine.connectResult = result;
        manager->startTunnel({}, [](const auto&) {});
        clock.advance(4s);
    };
    // Runs the event inside the engine's reconnect call. The loop waits in real time, so the
    // reconnect has to begin without the clock being moved.
    const auto duringAReconnect = [this](const std::function<void()>& event) {
        std::atomic<bool> hasHappened = false;
        engine.during = [&](const auto& function) {
            if (function != "reconnect") return;
            event();
            hasHappened = true;
        };
        manager->reconnectTunnel();
        while (!hasHappened) std::this_thread::yield();
    };
    struct Case {
        const char* name;
        std::function<void()> event;
    };
    const Case cases[] = {
        {"the server moved in the pause", [&] { connectTo("192.0.2.9", 1); }},
        {"before a sign-in, no name was found", [&] { connectTo({}, -1); }},
        {"before a sign-in, the hotel's server was found", [&] { connectTo("192.168.1.1", -1); }},
        {"before a sign-in, the hotel answered for the server", [&] { connectTo("192.0.2.1", -1); }},
        {"another network was gone for a moment before the reconnect there",
         [&] {
             // The network is there, gone and there again within 300 ms. The link MTU is set to
             // 1430 after that, and this is what the reconnect must pass.
             for (const auto& next : {std::optional(networkOf("172.16.0.4")), {}, {networkOf("172.16.0.4")}}) {
                 moveTo(next);
                 clock.advance(100ms);
             }
             engine.linkMTU = 1430;
             clock.advance(2s);
             EXPECT_EQ(engine.options().at("link_mtu"), "1430");
             engine.linkMTU = 1440;
             // The loop below pauses right after this move, so 1440 must not be carried over from
             // it into the resume.
             moveTo(networkOf("172.16.0.5"));
         }},
        {"another network came during a reconnect",
         [&] {
             // The hook holds the engine's reconnect until the manager is paused, so the pause
             // must take effect while that call is still running.
             duringAReconnect([&] {
                 moveTo(networkOf("172.16.0.6"));
                 manager->pauseVPN(3600);
                 while (!manager->isPaused()) std::this_thread::yield();
             });
         }},
        {"a reconnect went on with another server",
         [&] {
             connectTo("192.0.2.9", 1);
             duringAReconnect([&] { manager->selfhealingServerDidChange("192.0.2.1", "192.0.2.1"); });
             clock.advance(2s);
         }},
    };
    // Grows by one before each resume, so the cases expect 1401, 1402 and so on. No value kept
    // from an earlier case can pass for a fresh measurement.
    int linkMTU = 1400;
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        // Forgets the servers that earlier cases came to know, so that the cases don't depend on
        // their order.
        system->servers = {};
        // What the link measures during the event, unless the event sets something else. If it
        // turned up after the resume, a value would have been kept that no session with this
        // server in this network had borne out.
        engine.linkMTU = 1440;
        one.event();
        manager->pauseVPN(3600);
        EXPECT_EQ(traffic(), "direct");
        engine.during = [](const auto&) {};
        engine.connectResult = 1;
        engine.linkMTU = ++linkMTU;
        lookUpServer = [] { return "192.0.2.1"; };
        manager->resumeVPN();
        EXPECT_EQ(traffic(), "vpn");
        EXPECT_EQ(engine.options().at("link_mtu"), std::to_string(linkMTU));
    }
}

TEST_F(TunnelManagerTest, AReturnToTheSameNetworkWaitsForNoMeasurement) {
    start();
    traffic();
    std::string calls;
    // Keeps the order of the two calls, which is the point here: "reconnect mtu" means that the
    // tunnel came back first and the link was measured afterwards.
    engine.during = [&](const auto& function) {
        if (function == "mtu" || function == "reconnect") calls += function + " ";
    };
    // Takes the network away for a second, brings one back and returns the calls made since the
    // last time, emptying the record for the next.
    const auto returnTo = [&](const std::string& address) {
        moveTo({});
        clock.advance(1s);
        moveTo(networkOf(address));
        EXPECT_EQ(traffic(), "vpn");
        return std::exchange(calls, "");
    };
    engine.linkMTU = 1400;
    engine.reconnectResult = 2;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(returnTo("192.168.1.20"), "reconnect mtu ");
    // By the third return, 1400 has been measured after at least two earlier reconnects, so that
    // reconnect can pass it without measuring first.
    EXPECT_EQ(engine.options().at("link_mtu"), "1400"); // as two measurements agree

    engine.linkMTU = -1; // nobody answers pings there
    // An unknown network is measured before the reconnect, even where this yields nothing. The
    // next return there doesn't wait again, so a measurement without a result must be remembered
    // too.
    EXPECT_EQ(returnTo("172.16.0.4"), "mtu reconnect ");
    EXPECT_EQ(returnTo("172.16.0.4"), "reconnect mtu ");
}

TEST_F(TunnelManagerTest, APauseBeforeOrDuringTheConnectHolds) {
    manager->pauseVPN(3600);
    // A start under a pause counts as a success although nothing is connected; a failure would
    // make the system give the tunnel up.
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "direct");
    manager->resumeVPN();
    EXPECT_EQ(traffic(), "vpn");

    engine.during = [this](const auto& function) {
        if (function == "connect") manager->pauseVPN(3600);
    };
    engine.connectResult = -1; // nobody minds any more
    // A session info without a first connection date, so that the checks below can tell a start
    // that never connected from the resume that did.
    sessionInfo->setVpnSessionInfo(
        std::make_shared<VpnSessionInfo>("id", KRVPNProtocol::tellun, TransportProtocol::udp, false, DARESettings{}),
        std::source_location::current());
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "direct");
    EXPECT_FALSE(sessionInfo->vpnSessionInfo()->firstConnectionDate);
    engine.connectResult = 1;
    engine.during = [](const auto&) {};
    manager->resumeVPN();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_TRUE(sessionInfo->vpnSessionInfo()->firstConnectionDate);
}

// A hotel's network before the sign-in: no name is found, or all lead to the hotel's own server.
TEST_F(TunnelManagerTest, AResumeBeforeTheFirstConnectionLooksTheServerUpAnew) {
    system->configuration.providerConfiguration->erase(VpnSettingsKey::serverIP);
    engine.connectResult = -1;
    for (const char* answer : {"", "192.168.1.1"}) {
        SCOPED_TRACE(answer);
        // An empty answer stands for a name that isn't found; the other is an address that is
        // found but wrong.
        lookUpServer = [&] { return *answer ? std::optional(answer) : std::nullopt; };
        platform::Promise<> started(clock);
        manager->startTunnel({}, [started](const auto& result) { started.settle(result); });
        clock.advance(4s); // the start has failed, and nobody has heard it yet
        manager->pauseVPN(3600);
        EXPECT_EQ(traffic(), "direct");
        // The pause came before the failure was reported, so the start is answered as a success.
        EXPECT_TRUE(started.wait());

        // The engine still refuses every connect. What counts is the address it is given, which
        // must come from a new lookup and not from the one made at the start.
        lookUpServer = [] { return "192.0.2.1"; };
        manager->resumeVPN();
        clock.advance(1s);
        EXPECT_EQ(engine.options().at("server_address"), "192.0.2.1");
        manager->pauseVPN(3600);
        clock.advance(1s);
        lookUpServer = [] { return std::nullopt; };
        manager->resumeVPN();
        clock.advance(1s);
        EXPECT_EQ(engine.options().at("server_address"), "192.0.2.1") << "what is known is better than nothing";
    }
    // No command follows: the resume's own attempts must still be going on to reach "vpn".
    engine.connectResult = 1;
    EXPECT_EQ(traffic(), "vpn");
}

TEST_F(TunnelManagerTest, AResumeDuringTheConnectConnectsAnew) {
    engine.during = [this](const auto& function) {
        // The count includes the connect under way, so the hook acts in the first one and lets the
        // later ones pass. Without this, the connect that the resume causes would pause the tunnel
        // again.
        if (function != "connect" || engine.calls("connect") > 1) return;
        manager->pauseVPN(3600);
        while (!manager->isPaused()) std::this_thread::yield();
        manager->resumeVPN();
        while (manager->isPaused()) std::this_thread::yield(); // from here on the next connect waits for this one
    };
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "vpn");
}

TEST_F(TunnelManagerTest, APauseOutlivesTheProcess) {
    // Stores a pause past the tunnel manager, as an earlier process would have left it. Of its 600
    // seconds, 100 pass before the start and 500 after it.
    pauseManager->pauseVpn(600);
    clock.advance(100s);
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "direct");
    clock.advance(500s);
    EXPECT_EQ(traffic(), "vpn");

    // By the stored end the set-back date leaves 7800 seconds to go at the start. Whether the date
    // stays wrong or is put right afterwards, the pause must hold at first and be over after 600
    // seconds.
    for (const double correction : {0., 7200.}) {
        pauseManager->pauseVpn(600);
        clock.setDate(clock.date() + -7200.); // as after a restart without a battery
        EXPECT_EQ(start(), "");
        clock.setDate(clock.date() + correction);
        EXPECT_EQ(traffic(), "direct");
        clock.advance(600s);
        EXPECT_EQ(traffic(), "vpn");
    }
}

TEST_F(TunnelManagerTest, AStoredPauseThatCantBeEndedDoesNotGoOn) {
    pauseManager->pauseVpn(600);
    // Made after the pause is stored, so that the pause is on the disk and can no longer be
    // removed. The start then has to connect, as a pause that can't be cleared might otherwise
    // never end.
    const FullDisk full;
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "vpn");
}

TEST_F(TunnelManagerTest, AResumeEndsThePauseOfAnEarlierProcessBeforeItGoesOn) {
    pauseManager->pauseVpn(600);
    engine.during = [this](const auto& function) {
        // Limited to the first connect, so that connects which follow from the resume don't give
        // the command again.
        if (function == "connect" && engine.calls("connect") == 1) manager->resumeVPN();
    };
    EXPECT_EQ(start(), "");
    EXPECT_EQ(traffic(), "vpn");
}

TEST_F(TunnelManagerTest, CommandsAtAnyMomentLeaveOneOfTheStatesWhole) {
    // Different in each run and shown with a failure. The same seed repeats the commands and
    // pauses, but not the exact timing between threads, as the engine's delays come from the real
    // clock.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    // Picks a number from 0 to of - 1.
    const auto one = [&](int of) { return std::uniform_int_distribution(0, of - 1)(random); };
    // The order counts: the last two entries cause failures and are left out by index below, so a
    // new harmless command belongs before them. Pause and resume are listed twice to come up twice
    // as often.
    const std::vector<std::function<void()>> commands = {
        [&] { manager->pauseVPN(3600); },
        [&] { manager->pauseVPN(3600); },
        [&] { manager->resumeVPN(); },
        [&] { manager->resumeVPN(); },
        [&] { manager->reconnectTunnel(); },
        [&] { moveTo(networkOf("192.168." + std::to_string(one(200)) + ".5")); },
        [&] { engine.emit(EngineEventSelfhealingNeedReconnect, "192.0.2.1"); },
        [&] { manager->handleSystemWake(); },
        [&] { tell(R"({"enableWebContentBlocker":{"_0":4}})"); },
        [&] { tell(R"({"disableWebContentBlocker":{}})"); },
        [&] { tell(R"({"updateWebContentBlockerCategories":{"_0":)" + std::to_string(one(100)) + "}}"); },
        [&] { moveTo(std::nullopt); },
        [&] { manager->noNetDetected({}); },
        [&] {
            manager->sleep([] {});
            manager->handleSystemWake();
        },
        [&] { engine.reconnectResult = 1 + one(2); },
        // In the second half, as the blocker fails open:
        [&] { engine.failures = 1 + one(2); },
        [&] { system->failures = 1 + one(2); },
    };
    // The engine takes its time, as it does in earnest.
    engine.during = [this](const auto& function) {
        // While the engine is still connecting or reconnecting, the user must not be told that the
        // tunnel is connected. Other engine calls are free to happen in that state.
        const bool hasSession = function != "connect" && function != "reconnect";
        EXPECT_TRUE(hasSession || system->kind != FakeSystem::Kind::connected) << function;
        const auto now = std::chrono::steady_clock::now().time_since_epoch().count();
        // Sleeps for 0, 0.5, 1 or 1.5 ms of real time, so that commands given without a pause can
        // meet an engine call halfway.
        std::this_thread::sleep_for(now / 1000 % 4 * 500us);
    };
    ASSERT_EQ(start(), "");
    for (int round = 0; round < 40; ++round) {
        const bool mayFail = round >= 20;
        bool hasFailed = false; // once in a round: more would be a reason to give up
        std::string story = "round " + std::to_string(round) + ": ";
        for (int step = 1 + one(5); step > 0; --step) {
            const int harmless = static_cast<int>(commands.size()) - 2;
            // With 17 commands, harmless is 15: one(15) picks 0 to 14. In the second half one(17)
            // can also pick 15 or 16, until a failure has been chosen in this round.
            const int command = one(harmless + (mayFail && !hasFailed ? 2 : 0));
            hasFailed |= command >= harmless;
            // At least a third of the steps have no pause, so that commands also fall on top of
            // each other.
            const auto pause = one(3) == 0 ? 0ms : one(3000) * 1ms;
            story += std::to_string(command) + ", " + std::to_string(pause.count()) + " ms; ";
            commands[static_cast<std::size_t>(command)]();
            if (pause > 0ms) clock.advance(pause);
        }
        // The commands may have left the machine without a network, where the tunnel would wait on
        // and "vpn" could not be reached.
        if (!network) moveTo(networkOf("192.168.1.20"));
        const std::string result = traffic();
        ASSERT_THAT(result, testing::AnyOf("vpn", "direct", "direct, names filtered")) << story;
        // Pinger and SDN manager belong to a connected tunnel: one left running in a pause is as
        // wrong as one missing under "vpn".
        ASSERT_EQ(pinger->isRunning, result == "vpn") << result << ", " << story;
        ASSERT_EQ(sdnManager->isRunning, result == "vpn") << result << ", " << story;
        // After a failure the filter may be off although it is enabled, so the checks below hold
        // for the first 20 rounds.
        if (mayFail) continue;
        const bool isFiltering = engine.isFiltering || engine.isDnsOnly;
        ASSERT_EQ(isFiltering, preferences->isWebContentBlockerEnabled.get()) << result << ", " << story;
        if (!isFiltering) continue;
        ASSERT_EQ(engine.categories, preferences->webContentBlockerCategories.get()) << story;
    }
}

// MARK: recovery

TEST_F(TunnelManagerTest, AFailedReconnectRestartsTheClient) {
    start();
    engine.reconnectResult = -1;
    manager->reconnectTunnel();
    EXPECT_EQ(traffic(), "vpn");
    // The start's connect and one more: the failed reconnect led to a new client connection and
    // not to another reconnect.
    EXPECT_EQ(engine.calls("connect"), 2);
}

TEST_F(TunnelManagerTest, EachSessionIsReroutedAnew) {
    start();
    for (const int result : {2, -1}) { // a new session, or none before a restart
        // The fake counts a start when it wasn't running before. One more therefore shows that the
        // old rerouting was stopped first, and that it was started once for the new session.
        const int before = sdnManager->starts;
        engine.reconnectResult = result;
        manager->reconnectTunnel();
        EXPECT_EQ(traffic(), "vpn");
        EXPECT_EQ(sdnManager->starts, before + 1) << result;
    }
}

TEST_F(TunnelManagerTest, EndsTheProcessWhenNoRestartHelps) {
    // In this style the child process runs the test binary anew up to the death statement, instead
    // of going on from a fork of a process that already has threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Ten minutes are ample for the retries to run out. If the process is still alive after them,
    // the statement returns and the death test fails.
    const auto lose = [this](auto breakDown) {
        start();
        breakDown();
        manager->reconnectTunnel();
        clock.advance(10min);
    };
    // The start, a restart and 5 retries.
    EXPECT_EXIT(lose([&] { engine.connectResult = engine.reconnectResult = -1; }),
                testing::ExitedWithCode(FakeSystem::exitStatus), "lost: the server refuses .* after 7 connects");
    // Each connects, and nothing comes through.
    EXPECT_EXIT(lose([&] { engine.isNetworkAvailable = 2; }), testing::ExitedWithCode(FakeSystem::exitStatus),
                "lost: .* block UDP, .* after 7 connects");
    // Each time the self-healing service knows yet another server, and none answers.
    EXPECT_EXIT(lose([&] {
                    engine.connectResult = engine.reconnectResult = -1;
                    engine.during = [&, last = 1](const auto& function) mutable {
                        if (function == "connect" || function == "reconnect")
                            engine.emit(EngineEventSelfhealingNeedReconnect, "192.0.2." + std::to_string(++last));
                    };
                }),
                testing::ExitedWithCode(FakeSystem::exitStatus), "lost: the server refuses .* after 7 connects");
    // Another network has retries of its own, once.
    EXPECT_EXIT(lose([&] {
                    engine.reconnectResult = -1;
                    system->failures = 1000;
                    engine.during = [&](const auto& function) {
                        // The network changes during the second connect and not again. The retries
                        // may begin anew for it, but have to run out in the end.
                        if (function == "connect" && engine.calls("connect") == 2) moveTo(networkOf("172.16.0.4"));
                    };
                }),
                testing::ExitedWithCode(FakeSystem::exitStatus), "lost: refused");
}

TEST_F(TunnelManagerTest, FindsAServerThatMovedAndOneWhoseNameLeadsAstray) {
    system->configuration.providerConfiguration->erase(VpnSettingsKey::serverIP);
    ASSERT_EQ(start(), "");
    lookUpServer = [] { return "192.0.2.99"; };
    engine.reconnectResult = -1;
    for (const std::string place : {"192.0.2.1", "192.0.2.99"}) {
        SCOPED_TRACE(place);
        engine.during = [&](const auto& function) {
            // Lets the connect succeed or fail by the address it was given, before the engine
            // returns its result.
            if (function == "connect") engine.connectResult = engine.options().at("server_address") == place ? 1 : -1;
        };
        manager->reconnectTunnel();
        clock.advance(20s);
        EXPECT_TRUE(engine.isConnected);
        EXPECT_EQ(system->settings()->remoteAddress, place);
    }
}

TEST_F(TunnelManagerTest, WaitsForANetworkAsLongAsItTakes) {
    struct Case {
        const char* name;
        std::function<void()> attempt;
    };
    const Case cases[] = {
        {"a pulled cable", [&] { engine.emit(EngineEventSessionExpiredNeedReconnect); }},
        {"a wake", [&] { manager->handleSystemWake(); }},
        {"the end of a pause",
         [&] {
             manager->pauseVPN(3600);
             clock.advance(1s);
             manager->resumeVPN();
         }},
    };
    start();
    for (const Case& one : cases) {
        // The same network and another one take different ways back to a connection, so each
        // attempt is tried with both.
        for (const char* next : {"192.168.1.20", "172.16.0.4"}) {
            SCOPED_TRACE(std::string(one.name) + ", then " + next);
            engine.connectResult = engine.reconnectResult = -1;
            moveTo(std::nullopt);
            one.attempt();
            clock.advance(4min); // in which a server that doesn't answer would have been given up
            engine.connectResult = engine.reconnectResult = 1;
            moveTo(networkOf(next));
            // Three seconds, so the network's return itself must set off the attempt; after 4
            // minutes a retry at long intervals could come too late.
            EXPECT_TRUE(clock.advanceUntil([&] { return engine.isConnected.load(); }, 3s));
            EXPECT_EQ(traffic(), "vpn");
            EXPECT_TRUE(pinger->isRunning);
        }
    }
}

TEST_F(TunnelManagerTest, HealsToAnotherServer) {
    start();
    engine.emit(EngineEventSelfhealingNeedReconnect, "192.0.2.9");
    ASSERT_TRUE(clock.advanceUntil([&] { return engine.calls("reconnect") == 1; }));
    EXPECT_EQ(engine.options().at("server_address"), "192.0.2.9");

    // The server that is known stays when the new one's name can't be resolved.
    manager->selfhealingServerDidChange("nowhere.invalid", std::nullopt);
    manager->reconnectTunnel();
    ASSERT_TRUE(clock.advanceUntil([&] { return engine.calls("reconnect") == 2; }));
    EXPECT_EQ(engine.options().at("server_address"), "192.0.2.9");

    // Which of the two is well shows by turns.
    engine.connectResult = engine.reconnectResult = -1;
    // With every attempt failing, the restarts go to the healed address, the original one and the
    // healed one again, so a wrong hint from the healing can't shut out a server that works.
    manager->reconnectTunnel();
    for (const char* address : {"192.0.2.9", "192.0.2.1", "192.0.2.9"}) {
        // Counted before the clock moves, so that the address checked below belongs to the very
        // next connect.
        const int connects = engine.calls("connect");
        ASSERT_TRUE(clock.advanceUntil([&] { return engine.calls("connect") > connects; }));
        EXPECT_EQ(engine.options().at("server_address"), address);
    }
}

TEST_F(TunnelManagerTest, AnotherNetworkLeadsToAReconnectAndTheSameDoesNot) {
    start();
    traffic();
    moveTo(networkOf("192.168.1.20"));
    traffic();
    EXPECT_EQ(engine.calls("reconnect"), 0);
    // Losing the network is no reason to reconnect by itself; the attempt waits until there is one
    // again.
    moveTo(std::nullopt);
    traffic();
    EXPECT_EQ(engine.calls("reconnect"), 0);
    moveTo(networkOf("192.168.1.20"));
    traffic();
    EXPECT_EQ(engine.calls("reconnect"), 1); // it was gone in between

    engine.linkMTU = 1400;
    moveTo(networkOf("172.16.0.4"));
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.calls("reconnect"), 2);
    EXPECT_EQ(engine.options().at("link_mtu"), "1400"); // measured anew

    engine.linkMTU = 1390; // somewhere on the way
    manager->reconnectTunnel();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.options().at("link_mtu"), "1390");
}

TEST_F(TunnelManagerTest, ReconnectsAfterSleepUnlessTheNetworkDoesSoFirst) {
    start();
    platform::Promise<> asleep(clock);
    manager->sleep([asleep] { asleep.resolve(); });
    EXPECT_TRUE(clock.advanceUntil([&] { return asleep.isSettled(); }));
    EXPECT_FALSE(pinger->isRunning);
    manager->handleSystemWake();
    // The wake leaves the network a few seconds to act first. Nothing may happen after 4 seconds,
    // not even at the pinger's news, and the reconnect must have come after 6.
    clock.advance(4s);
    manager->noNetDetected({}); // no news
    EXPECT_EQ(engine.calls("reconnect"), 0);
    clock.advance(2s);
    EXPECT_EQ(engine.calls("reconnect"), 1);
    EXPECT_TRUE(pinger->isRunning);
}

TEST_F(TunnelManagerTest, AMachineWhoseClockGoesOnIsAwake) {
    start();
    manager->sleep([] {});
    // No wake is reported here. For 29 seconds the tunnel has to stay asleep; once the clock has
    // run on past 30, it must take itself for awake and reconnect.
    clock.advance(29s);
    EXPECT_FALSE(pinger->isRunning);
    EXPECT_FALSE(sdnManager->isRunning);
    EXPECT_EQ(traffic(), "vpn"); // 30 seconds later
    EXPECT_TRUE(pinger->isRunning);
    EXPECT_TRUE(sdnManager->isRunning);
    EXPECT_EQ(engine.calls("reconnect"), 1);

    // Now the wake is reported, and the wait for a running clock must not count as a second one:
    // the total goes from 1 to 2, not 3.
    manager->sleep([] {});
    manager->handleSystemWake();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.calls("reconnect"), 2); // it wakes up once
}

TEST_F(TunnelManagerTest, ALossSeenByThePingerIsHealed) {
    start();
    // The first loss is left to self-healing, with no reconnect. Once checkSelfhealing gives -2,
    // the next loss must lead to one.
    manager->noNetDetected({platform::Error("no answer")});
    traffic();
    EXPECT_EQ(engine.calls("selfheal"), 1);
    EXPECT_EQ(engine.calls("reconnect"), 0);
    engine.checkSelfhealing = -2;
    manager->noNetDetected({});
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.calls("reconnect"), 1);
}

TEST_F(TunnelManagerTest, AResumeConnectsOnceWhateverWaitedBeforeThePause) {
    start();
    engine.connectResult = engine.reconnectResult = -1;
    manager->reconnectTunnel();
    clock.advance(1500ms); // the restart has failed, and its next attempt waits
    manager->pauseVPN(3600);
    // Time enough for the waiting attempt to come due; the pause must have called it off, or it
    // would show as an extra connect.
    clock.advance(5s);
    engine.connectResult = engine.reconnectResult = 1;
    const int before = engine.calls("connect");
    engine.during = [&](const auto& function) {
        // A new network turns up during the resume's own connect, which could easily bring a
        // second one. The count below allows for just one.
        if (function == "connect" && engine.calls("connect") == before + 1) moveTo(networkOf("172.16.0.4"));
    };
    manager->resumeVPN();
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_EQ(engine.calls("connect") - before, 1);
}

// MARK: stop

TEST_F(TunnelManagerTest, StopsInOrderAndEndsTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The completion prints the engine's state to stderr, where the death test can read it: the
    // engine must be disconnected before the stop is answered. The process then ends by itself
    // with the fake system's status.
    EXPECT_EXIT(
        {
            start();
            manager->stopTunnel(
                1, [this] { std::fprintf(stderr, "connected at the end: %d\n", engine.isConnected.load()); });
            clock.advance(10s);
        },
        testing::ExitedWithCode(FakeSystem::exitStatus), "connected at the end: 0");
}

TEST_F(TunnelManagerTest, TheUsersStopEndsAStoredPauseAlsoWhileANameIsLookedUp) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    pauseManager->pauseVpn(600);
    system->configuration.providerConfiguration->erase(VpnSettingsKey::serverIP);
    // Stops the tunnel from inside the lookup that the start is waiting for. The stored pause has
    // to go while that lookup still blocks; otherwise the loop never ends.
    lookUpServer = [&]() -> std::optional<std::string> {
        manager->stopTunnel(1, [] {});
        while (pauseManager->isVpnPaused()) std::this_thread::yield();
        // Ends at once, without destructors, so the pause must already be cleared by then. Status
        // 0 differs from the 9 of the fake system's endProcess, which shows that the end came from
        // here.
        std::_Exit(0); // the system waits for nobody
    };
    EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

} // namespace kestovane
