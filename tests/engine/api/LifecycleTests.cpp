/*
 * Takes the engine's C calls through connecting, reconnecting and disconnecting, and through the
 * ways these fail. Where a server is involved, a test builds its own `Network` and makes its calls
 * through `network.host`, which runs them on the client's side, while the peer's fault settings
 * decide how the server answers. The integer results are compared one by one, because they tell
 * the host whether a session was kept, replaced or lost.
 */
#include "FewDescriptors.h"
#include "Network.h"
#include "platform/Background.h"
#include "rig/Process.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using platform::Context;

TEST(LifecycleTest, ConnectsReconnectsAndDisconnects) {
    RIG_OR_SKIP();
    Network network;
    ConnectOptions options = network.options();
    ConnectResponse& response = network.response;
    const auto reconnect = [&](const DynamicConnectionOptions& changes, bool full) {
        return network.host([&] { return VPNClientReconnect(changes, full, &response); });
    };
    // Before the first connect there is no client, which these three calls answer with -3.
    EXPECT_EQ(VPNClientDisconnect(), -3);
    EXPECT_EQ(reconnect({}, false), -3);
    EXPECT_EQ(IsNetworkAvailable(), -3);

    options.dynamic_opts.password = "wrong";
    // A refused password must not stand in the way of the next connect, which follows at once and
    // succeeds.
    EXPECT_EQ(network.connect(options), -1);
    options.dynamic_opts.password = "password";
    options.snd_rcv_worker_count = 1'000'000; // more than there can be threads
    ASSERT_EQ(network.connect(options), 1);
    EXPECT_EQ(response.internal.sa_family, 2);
    EXPECT_EQ(platform::Bytes(response.internal.ipv4, response.internal.ipv4 + 4), (platform::Bytes{10, 8, 0, 2}));
    EXPECT_EQ(response.transport, 1);
    // A second connect is refused with -2 while a client exists, and that client goes on carrying
    // traffic.
    EXPECT_EQ(network.connect(options), -2);
    EXPECT_EQ(network.transferBothWays(), "");
    EXPECT_EQ(network.host(IsNetworkAvailable), 1);

    // A light reconnect leaves the record's addresses alone; another transport takes a new session.
    response.internal = {};
    EXPECT_EQ(reconnect({}, false), 1);
    // The record was cleared before the call, so a family that is still 0 shows that nothing was
    // written.
    EXPECT_EQ(response.internal.sa_family, 0);
    DynamicConnectionOptions change{};
    change.transport = 2;
    // The results tell the two kinds apart: 1 when the session was kept, 2 when a new one was
    // taken, which also fills the cleared addresses again.
    EXPECT_EQ(reconnect(change, false), 2);
    EXPECT_EQ(response.internal.sa_family, 2);
    EXPECT_EQ(response.transport, 2);
    EXPECT_EQ(network.transferBothWays(), "");

    // Without any answer a full reconnect ends the client.
    network.peer->faults.set({.status = 500});
    EXPECT_EQ(reconnect({}, true), -1);
    // The client is gone after the failed full reconnect, so the result is the same as before the
    // first connect.
    EXPECT_EQ(VPNClientDisconnect(), -3);
}

// Each case has one thing wrong, be it the password, the host name or the server's behaviour, and
// names the failure that the host must be told afterwards.
TEST(LifecycleTest, TellsWhyItCouldNotConnect) {
    RIG_OR_SKIP();
    const Network network;
    constexpr ControlTransport tcp = 1, quic = 3;
    const auto* hostname = "vpn.tellun.example";
    const struct {
        EngineFailure failure;
        ControlTransport transport;
        const char *hostname, *password;
        peer::Faults faults;
    } cases[] = {
        {EngineFailureCredentials, tcp, hostname, "wrong", {}},
        {EngineFailureUntrusted, tcp, "other.tellun.example", "password", {}}, // TLS refuses it
        {EngineFailureUntrusted, quic, "other.tellun.example", "password", {}},
        {EngineFailureForeignRoot, tcp, hostname, "password", {.certificates = peer::CertificateFault::foreignRoot}},
        {EngineFailureRefused, tcp, hostname, "password", {.status = 503}},
        {EngineFailureNoAnswer, tcp, hostname, "password", {.silent = true}},
        {EngineFailureNoAnswer, quic, hostname, "password", {.silent = true}},
    };
    for (const auto& [failure, transport, hostname, password, faults] : cases) {
        network.peer->faults.set(faults);
        ConnectOptions options = network.options();
        options.dynamic_opts.server_hostname = hostname;
        options.dynamic_opts.password = password;
        options.dynamic_opts.server_timeout = 1;
        options.dynamic_opts.transport = transport;
        // A case is about its own transport alone, so no other one may step in and change the
        // outcome.
        options.dynamic_opts.enable_control_transport_fallback = false;
        const auto connect = [&] { return VPNClientConnect(options, &network.response); };
        // The failure is asked for only after a connect that returned -1; any other result puts -1
        // in its place.
        EXPECT_EQ(network.host([&] { return connect() == -1 ? VPNClientConnectFailure() : -1; }), failure)
            << hostname << " " << password << " " << transport;
    }
}

// The peer is made silent and the call runs in a task. Once its request has arrived, a disconnect
// from outside has to return within a second, and the call has to end with its own error code.
TEST(LifecycleTest, ADisconnectCutsEverythingShort) {
    RIG_OR_SKIP();
    Network network;
    const auto reconnect = [](bool full) {
        ConnectResponse response;
        return VPNClientReconnect({}, full, &response);
    };
    const struct {
        std::string path; // of the request that gets no answer
        // Whether a client is connected beforehand. The first case has none, since there the
        // connect itself is what gets cut short.
        bool isConnected;
        std::function<int()> call;
        int result;
    } cases[] = {
        {"/connect", false, [&] { return network.connect(); }, -1},
        {"/update", true, [&] { return reconnect(false); }, -1},
        {"/connect", true, [&] { return reconnect(true); }, -1},
        {"/selfheal", true, [&] { return CheckSelfhealing(true); }, -2},
    };
    for (const auto& [path, isConnected, call, result] : cases) {
        SCOPED_TRACE(path);
        if (isConnected) {
            ASSERT_EQ(network.connect(), 1);
        }
        if (path == "/selfheal") {
            ASSERT_TRUE(network.peer->listen(peer::TransportType::tcp17000, false)); // else nobody else is asked
        }
        // Forgets the requests of the connect above; otherwise the wait for "/connect" could be
        // satisfied by the old one before the new one is sent.
        network.peer->requests.clear();
        // Silence has to begin after the preparing connect, which needs its answers.
        network.peer->faults.set({.silent = true});
        platform::Task<int> running("host", [&](const auto&) -> platform::Result<int> { return network.host(call); });
        ASSERT_TRUE(network.peer->requests.waitFor(path, Context().withTimeout(20s)));
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(network.disconnect(), 1);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
        EXPECT_EQ(running.wait(), result);
        // The next case may start with a connect, for which the peer has to answer again.
        network.peer->faults.set({});
    }
}

// The calls run with no, one and two descriptors free, so the shortage strikes at different steps.
// They need no rig, and must report failure each time.
TEST(LifecycleTest, FailsWhenDescriptorsRunOut) {
    const ConnectOptions options = connectOptions(0, "127.0.0.1", 1);
    ConnectResponse response;
    int transports[3];
    TransportList list{transports, 3};
    withFewDescriptors(3, [&] {
        EXPECT_EQ(VPNClientConnect(options, &response), -1);
        EXPECT_EQ(CheckTransportAvailability(options, &list), 0);
    });
    EXPECT_EQ(list.count, 0u);
}

TEST(LifecycleTest, LeavesNothingBehind) {
    RIG_OR_SKIP();
    Network network;
    const auto count = [](const char* folder) {
        // Reading /proc/self/fd opens a descriptor that is counted too. It is there in each count,
        // so comparisons hold.
        return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
    };
    // A failed ASSERT_EQ leaves only this lambda: the disconnect is skipped, but the test goes on.
    const auto cycle = [&] {
        ASSERT_EQ(network.connect(), 1);
        ASSERT_EQ(network.disconnect(), 1);
    };
    cycle(); // makes what the process keeps
    // Background work can hold threads and descriptors after a disconnect, so the counts start
    // only when it is done.
    EXPECT_TRUE(platform::waitForBackgroundWork(10s));
    const auto threads = count("/proc/self/task"), descriptors = count("/proc/self/fd");
    constexpr int cycles = 10;
    for (int i = 0; i < cycles; ++i) cycle();
    EXPECT_TRUE(platform::waitForBackgroundWork(10s));
    EXPECT_TRUE(network.peer->sessions.all().empty());
    // The server keeps what is left of its last connections until the next one comes: a few more or less mean nothing,
    // one for each cycle does.
    const auto isLeft = [&](const char* folder, auto before) { return count(folder) > before + cycles / 2; };
    // With 10 cycles, up to 5 more are accepted: from 20 threads before, 25 pass and 26 do not.
    EXPECT_TRUE(rig::eventually([&] { return !isLeft("/proc/self/task", threads); })) << count("/proc/self/task");
    EXPECT_TRUE(rig::eventually([&] { return !isLeft("/proc/self/fd", descriptors); })) << count("/proc/self/fd");
}
