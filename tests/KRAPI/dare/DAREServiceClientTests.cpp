/*
 * Checks which status replies a DAREServiceClient accepts, and how it deals with a connection that
 * comes late, breaks, is refused or must use a certain interface. The first test converts handmade
 * replies without any connection. The others run a service in the test, call connect() and wait
 * for the result of each call; a call may be made before connect() and then waits for the
 * connection.
 */
#include "KRAPI/dare/DAREServiceClient.h"

#include "peer/dare/DareServer.h"
#include "rig/Network.h"

#include <cstring>
#include <gtest/gtest.h>
#include <netinet/in.h>

using namespace kestovane;
using namespace kestovane::dare_proto;
using namespace std::chrono_literals;

namespace {

double now() { return platform::Clock::system().date().secondsSince1970; }

// rotationIn counts seconds from now and may be negative. A unit left out stays unset in the
// message instead of becoming an empty text.
SDNStatusReply reply(StatusReplyStatus status, double rotationIn, std::optional<std::string> current = {},
                     std::initializer_list<std::pair<std::string, std::optional<std::string>>> capabilities = {}) {
    SDNStatusReply reply;
    reply.set_current_sdn_status(status);
    // The cast drops the fraction. With rotationIn = -now(), the clock has moved on slightly since
    // the argument was computed, so a sum such as 0.001 becomes 0.
    reply.set_next_rotation(static_cast<std::uint64_t>(now() + rotationIn));
    if (current) reply.set_current_enabled_unit(*current);
    for (const auto& [identifier, unit] : capabilities) {
        auto* capability = reply.add_capabilities();
        capability->set_capability_identifier(identifier);
        if (unit) capability->set_capability_unit(*unit);
    }
    return reply;
}

} // namespace

TEST(DAREServiceClientTest, TakesOnlyRepliesThatMakeSense) {
    const auto odd = static_cast<StatusReplyStatus>(7);
    // A rotation 30 seconds ago is still taken, one at 0 is not. An unknown status passes with a
    // unit and a matching capability, but not without them; a status of 7 is refused even with a
    // unit.
    struct {
        SDNStatusReply reply;
        const char* error; // its beginning; null when it is taken
    } cases[] = {
        {reply(STATUS_ENABLED, 60), nullptr},
        {reply(STATUS_ENABLED, -30), nullptr},
        {reply(STATUS_ENABLED, -now()),
         "DARE_StatusReply: DARE_StatusReplyStatus: statusEnabled, currentEnabledUnit: , "
         "nextRotation(rotator only): -"},
        {reply(STATUS_UNKNOWN, 60, "u", {{"a", "u"}}), nullptr},
        {reply(STATUS_UNKNOWN, 60, {}, {{"x", {}}}), "DARE_StatusReply: DARE_StatusReplyStatus: statusUnknown, "
                                                     "currentEnabledUnit(unavailable): , capabilities: [x:]"},
        {reply(odd, 60, "u"), "DARE_StatusReply: DARE_StatusReplyStatus: UNRECOGNIZED(7), "
                              "currentEnabledUnit(unavailable): u, capabilities: []"},
    };
    for (const auto& c : cases) {
        auto status = DAREServiceClient::makeSDNStatus(c.reply);
        EXPECT_EQ(status.has_value(), c.error == nullptr);
        if (!status) {
            // Only the beginning is compared, because the rest can contain times that differ with
            // each run.
            EXPECT_EQ(status.error().text().substr(0, std::strlen(c.error)), c.error);
        }
    }
    // The identifier "a" comes twice, and the later unit counts: location-rotator is available,
    // global-rotator isn't. "b" has no unit and adds none.
    auto status = DAREServiceClient::makeSDNStatus(
        reply(STATUS_ENABLED, 60, "location-rotator", {{"a", "global-rotator"}, {"a", "location-rotator"}, {"b", {}}}));
    const DARESdnUnit location = DARESdnUnit::locationRotator, global = DARESdnUnit::globalRotator;
    EXPECT_TRUE(status->isUnitAvailable(location));
    EXPECT_FALSE(status->isUnitAvailable(global));
    EXPECT_TRUE(IPRotatorStatus::from(*status, location).enabled);
    EXPECT_FALSE(IPRotatorStatus::from(*status, global).available);
    // Without a unit to look for, rotation is available but not enabled.
    EXPECT_FALSE(IPRotatorStatus::from(*status, std::nullopt).enabled);
    EXPECT_TRUE(IPRotatorStatus::from(*status, std::nullopt).available);
}

TEST(DAREServiceClientTest, ReroutesAndSurvivesTheServersRestart) {
    auto server = std::make_unique<peer::DareServer>();
    // Kept so that the second server can take the same port, the only one the client knows.
    const int port = server->port();
    DAREServiceClient client("127.0.0.1", port);
    auto early = client.getSDNStatus(); // waits for the connection
    client.connect();
    ASSERT_TRUE(early.wait()) << early.wait().error().text();
    EXPECT_TRUE(client.rerouteToSDNUnit(DARESdnUnit::globalRotator).wait());
    EXPECT_EQ(client.getSDNStatus().wait()->currentSdnUnit, std::optional<DARESdnUnit>(DARESdnUnit::globalRotator));
    EXPECT_TRUE(client.stopRerouteToSDNUnit().wait());
    // Stopping is sent as a reroute to an empty unit.
    EXPECT_EQ(server->rerouted(), (std::vector<std::string>{"global-rotator", ""}));
    server->setRerouteStatus(SERVER_REPLY_FAILURE);
    EXPECT_EQ(client.stopRerouteToSDNUnit().wait().error().text(), "DARE_ServerReplyStatus: serverReplyFailure");

    server.reset();
    EXPECT_FALSE(client.getSDNStatus().wait());
    server = std::make_unique<peer::DareServer>("127.0.0.1", port);
    platform::Result<SDNStatus> status;
    // The client needs a while to connect again, and calls fail until then. It gets up to 50
    // attempts with 100 ms between them, about five seconds.
    for (int i = 0; i < 50 && !(status = client.getSDNStatus().wait()); ++i) platform::Clock::system().sleepFor(100ms);
    EXPECT_TRUE(status);

    client.close();
    // Waits for a connection, as the early call did. The second close() must end it instead of
    // leaving it waiting for good.
    auto waiting = client.getSDNStatus();
    client.close();
    EXPECT_TRUE(waiting.wait().error().is(DareServiceError::connectionUnavailable));
}

TEST(DAREServiceClientTest, AServiceThatHangsUpFailsCallsAtOnceAndIsDialledOnceASecond) {
    const platform::Descriptor listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::listen(listener.get(), 1), 0); // on a free port
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ::getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
    std::atomic<int> dials = 0;
    // Counts each connection and closes it at once. The loop ends when accept fails, which the
    // shutdown at the end brings about; without it, the thread's destructor would wait forever.
    std::jthread service([&] {
        for (int dial; (dial = ::accept(listener.get(), nullptr, nullptr)) >= 0; ::close(dial)) ++dials;
    });
    DAREServiceClient client("127.0.0.1", ntohs(address.sin_port));
    const auto start = std::chrono::steady_clock::now();
    client.connect();
    for (int call = 0; call < 6; ++call) EXPECT_FALSE(client.getSDNStatus().wait());
    // Six calls have failed by now with fewer than four dials, so they didn't each dial anew.
    EXPECT_LT(dials, 4); // no call waits for another one
    while (dials < 2) std::this_thread::yield();
    // The second dial must come at least a second after the start, which was taken before
    // connect().
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);
    ::shutdown(listener.get(), SHUT_RDWR);
}

TEST(DAREServiceClientTest, StaysOnItsInterface) {
    RIG_OR_SKIP();
    rig::Host client, server;
    // Two roads to the server; the routes prefer the other one.
    rig::connect(client, "eth0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");
    rig::connect(client, "tun9", "10.8.0.2/24", server, "eth1", "10.8.0.1/24");
    server.ip("addr add 10.9.0.1/32 dev lo");
    // This route to the single address is more specific than the default route below and so wins,
    // unless the client binds itself to tun9.
    client.ip("route add 10.9.0.1 via 10.1.0.1");
    client.ip("route add default via 10.8.0.1 dev tun9 metric 100");
    // The client runs inside this block, so the service lives until the client is done.
    server.run([&] {
        peer::DareServer service("10.9.0.1", 7474);
        client.run([&] {
            DAREServiceClient dare("10.9.0.1", 7474);
            dare.connect("tun9");
            auto status = dare.getSDNStatus().wait();
            EXPECT_TRUE(status) << status.error().text();
        });
        // The first 14 characters are the address with its colon; the port after it varies. Over
        // eth0 the address would be 10.1.0.2.
        EXPECT_EQ(service.lastPeer().substr(0, 14), "ipv4:10.8.0.2:");
    });
}
