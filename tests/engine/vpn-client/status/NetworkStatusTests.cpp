/*
 * Runs the two status checks inside rig hosts, where the test decides which ports listen. The
 * network check is judged by its result and by the event that reaches the global hook, the server
 * check by its result and by how often its socket callback ran. State carries over between the
 * steps: closing a listener or taking the interface down changes what the same call answers.
 */
#include "clock/VirtualClock.h"
#include "engine/quic/support/QuicServer.h"
#include "engine/vpn-client/event/EventQueue.h"
#include "engine/vpn-client/status/NetworkStatus.h"
#include "platform/Deployment.h"
#include "rig/Network.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

using namespace engine::status;
using engine::event::Code;

namespace {

platform::Descriptor listenOn(std::uint16_t port) {
    platform::Descriptor socket(::socket(AF_INET, SOCK_STREAM, 0));
    // The zeroed address is INADDR_ANY, so the port is open whichever address of the host is
    // asked.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    EXPECT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(::listen(socket.get(), 5), 0);
    return socket;
}

} // namespace

TEST(NetworkStatusTest, OneAnswerThroughTheInterfaceIsEnough) {
    RIG_OR_SKIP();
    rig::Host client, server;
    rig::connect(client, "tun9", "10.8.0.2/24", server, "eth0", "10.8.0.1/24");
    client.ip("route add default dev tun9");
    platform::Deployment deployment;
    deployment.networkCheckTargets = {"10.8.0.1:1", "10.8.0.3:53", "10.8.0.1:53"}; // refused, silent, open
    platform::Deployment::setCurrent(deployment);

    platform::Channel<std::pair<Code, std::string>> events(10);
    engine::event::SetHook([&](Code code, const std::string& text) { events.tryPut({code, text}); });
    auto available = [&] { return IsNetworkAvailable("10.8.0.2/24", "tun9").value_or(false); };
    auto listener = server.run([] { return listenOn(53); });
    EXPECT_TRUE(client.run(available));
    EXPECT_EQ(events.take()->first, Code::nonetCheckSuccess);

    listener.reset();
    EXPECT_FALSE(client.run(available)); // the silent target takes its whole time
    EXPECT_EQ(events.take(), std::pair(Code::nonetCheckFailure, std::string("timeout")));

    // A failure that isn't silence has another text than the timeout before.
    client.ip("link set tun9 down");
    EXPECT_FALSE(client.run(available));
    EXPECT_EQ(events.take(), std::pair(Code::nonetCheckFailure, std::string("waitgroup closed")));
    // The old hook refers to `events`, which ends with this test, so it must not stay behind in
    // the global queue.
    engine::event::SetHook([](Code, const std::string&) {});
}

TEST(NetworkStatusTest, AsksTheServerOnThePortOfItsTransport) {
    RIG_OR_SKIP();
    rig::Host host;
    auto listener = host.run([] { return listenOn(443); });
    int hooked = 0;
    auto reachable = [&](int transport, const platform::Context& context = platform::Context()) {
        return host.run([&] {
            return IsAddressReachable(
                "127.0.0.1", engine::quic::testHostname, transport, [&](int) { return ++hooked > 0; }, context);
        });
    };
    // The TCP listener on 443 satisfies transport 2 but not 1. The callback runs for both, also
    // when the answer is no.
    EXPECT_EQ(reachable(2), true);
    EXPECT_EQ(reachable(1), false);
    EXPECT_EQ(hooked, 2);

    {
        // UDP and TCP have separate port numbers, so the server gets 443 although the listener
        // still holds it.
        auto server = host.run([] {
            return std::make_unique<engine::quic::QuicServer>(std::make_shared<engine::quic::Echo>(),
                                                              engine::quic::QuicServer::Settings{.port = 443});
        });
        host.ip("link set lo mtu 1280"); // the smallest that is usual
        EXPECT_EQ(reachable(3), true);
        EXPECT_EQ(hooked, 3);
    }
    // The server ended with its block, so nobody answers. The question runs as a task because this
    // thread has to move the clock that its timeout depends on.
    platform::VirtualClock clock;
    const platform::Task<bool> asking("ask", [&](const auto&) { return reachable(3, platform::Context(clock)); });
    EXPECT_TRUE(clock.advanceUntil([&] { return asking.isFinished(); }));
    EXPECT_EQ(asking.wait(), false); // a dead server is no error
}
