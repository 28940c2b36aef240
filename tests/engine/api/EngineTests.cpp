/*
 * Runs the engine's C interface against a test peer, with client and server as separate hosts
 * joined by one link. Network sets up the link, the tunnel devices and the peer; calls that need
 * the client's network go through host(). The engine's callbacks fill two global channels, from
 * which the tests take events and blocked names with a time limit. The client is state of the
 * engine and not of a test's objects, so the tests check codes in order and end the client before
 * they finish. The later tests add the DNS filter, with and without a connection.
 */
#include "Host.h"
#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "peer/Peer.h"
#include "peer/dns/Resolver.h"
#include "peer/dns/WebFilter.h"
#include "platform/Background.h"
#include "platform/Channel.h"
#include "platform/Deployment.h"
#include "platform/Dial.h"
#include "platform/packets/IpPacket.h"
#include "rig/Traffic.h"

#include <cstring>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>

using namespace std::chrono_literals;
using engine::dns::Message;
using platform::Bytes;
using platform::Descriptor;
using testing::HasSubstr;

namespace {

using Event = std::pair<int, std::string>;
platform::Channel<Event> events(100);
platform::Channel<std::string> blocked(100);

void onEvent(int code, char* message) {
    // Has to come before the overwriting: the channel gets its own copy of the text.
    events.tryPut({code, message});
    std::memset(message, '#', std::strlen(message)); // the text is the engine's own to the last
}
void onBlocked(void*, char* domain, std::uint64_t) { blocked.tryPut(std::string(domain)); }

/// The next event of this number.
std::string event(int code) {
    // One time limit spans the whole loop, so events with other numbers don't prolong it. Those
    // are taken out and dropped: a test has to ask for events in the order in which they come.
    for (auto context = platform::Context().withTimeout(20s);;) {
        auto next = events.take(context);
        if (!next) return "NO EVENT";
        if (next->first == code) return next->second;
    }
}

/// A client, a server and a second server behind one link each.
struct Network {
    Network() {
        rig::connect(client, "eth0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");
        // A second address on the same link, for the self-healing test to find.
        server.ip("address add 10.1.0.9/24 dev eth0");
        tun = rig::tunDevice(client, "tun0", "10.8.0.2/24", "fd08::2/64", 1364);
        peer = startPeer("10.1.0.1", "10.8.0.1/24");
    }
    std::unique_ptr<peer::Peer> startPeer(const std::string& address, const std::string& inside) const {
        const std::string device = "tun" + std::to_string(static_cast<unsigned char>(address.back()));
        auto serverTun = rig::tunDevice(server, device, inside, "", 1364);
        // Started within the server's network, so that its sockets belong there.
        return server.run(
            [&] { return std::move(*peer::Peer::start({.address = address, .tun = std::move(serverTun)})); });
    }
    ConnectOptions options() const {
        // Lends the number of the tunnel's descriptor; `tun` goes on owning it, so the Network has
        // to outlast the connection.
        ConnectOptions made = connectOptions(tun.get(), peer->address().c_str(), peer->selfHealingPort());
        made.event_hook_cb = onEvent;
        return made;
    }
    /// In the client's network, as everything that the engine does.
    template <class F>
    auto host(F&& call) const {
        return client.run(std::forward<F>(call));
    }

    // Members are destroyed in reverse order: the peer stops and the tunnel closes before the
    // hosts go.
    rig::Host client, server;
    Descriptor tun;
    std::unique_ptr<peer::Peer> peer;
};

} // namespace

TEST(EngineTest, ConnectsReconnectsAndDisconnects) {
    RIG_OR_SKIP();
    Network network;
    ConnectOptions options = network.options();
    ConnectResponse response{};
    // Without a client, each of these three calls returns -3.
    EXPECT_EQ(VPNClientDisconnect(), -3);
    EXPECT_EQ(VPNClientReconnect({}, false, &response), -3);
    EXPECT_EQ(IsNetworkAvailable(), -3);

    options.dynamic_opts.password = "wrong";
    // A refused password leaves no client behind, or the next attempt would get the -2 of a second
    // connect.
    EXPECT_EQ(network.host([&] { return VPNClientConnect(options, &response); }), -1);
    options.dynamic_opts.password = "password";
    ASSERT_EQ(network.host([&] { return VPNClientConnect(options, &response); }), 1);
    // 2 is AF_INET; the four bytes after it are the address that the client's tunnel device was
    // given.
    EXPECT_EQ(response.internal.sa_family, 2);
    EXPECT_EQ(Bytes(response.internal.ipv4, response.internal.ipv4 + 4), (Bytes{10, 8, 0, 2}));
    EXPECT_EQ(response.transport, 1);
    EXPECT_EQ(VPNClientConnect(options, &response), -2);
    // Sends through the tunnel to the server's inner address, which shows that data flows and not
    // just that the codes are right.
    EXPECT_EQ(rig::sendTcp(network.client, network.server, "10.8.0.1", 1'000'000).failure, "");

    // A light reconnect leaves the record's addresses alone; another transport takes a new session.
    response.internal = {};
    // 1 means that the session was kept, 2 further down that a new one took its place. The record
    // was cleared beforehand, so the family of 0 proves that nothing was written to it.
    EXPECT_EQ(network.host([&] { return VPNClientReconnect({}, false, &response); }), 1);
    EXPECT_EQ(response.internal.sa_family, 0);
    DynamicConnectionOptions change{};
    change.transport = 2;
    EXPECT_EQ(network.host([&] { return VPNClientReconnect(change, false, &response); }), 2);
    EXPECT_EQ(response.internal.sa_family, 2);
    EXPECT_EQ(response.transport, 2);
    EXPECT_EQ(rig::sendTcp(network.client, network.server, "10.8.0.1", 1'000'000).failure, "");

    // Without any answer a full reconnect ends the client.
    network.peer->faults.set({.status = 500});
    EXPECT_EQ(network.host([&] { return VPNClientReconnect({}, true, &response); }), -1);
    // The failed full reconnect has already removed the client, so there is nothing left to
    // disconnect.
    EXPECT_EQ(VPNClientDisconnect(), -3);

    network.peer->faults.set({});
    // Counted before the new connection, so the leftover session doesn't disturb the comparison at
    // the end.
    const auto earlier = network.peer->sessions.all().size(); // one of these could not be closed
    ASSERT_EQ(network.host([&] { return VPNClientConnect(options, &response); }), 1);
    EXPECT_EQ(network.host([] { return VPNClientDisconnect(); }), 1);
    // Work that goes on after the disconnect has to be over before the sessions are counted.
    EXPECT_TRUE(platform::waitForBackgroundWork(5s));
    EXPECT_EQ(network.peer->sessions.all().size(), earlier);
}

TEST(EngineTest, ADisconnectCutsAConnectShort) {
    RIG_OR_SKIP();
    Network network;
    network.peer->faults.set({.silent = true});
    ConnectResponse response{};
    // On a thread of its own, since the silent server keeps the call from returning.
    platform::Task<int> connecting("connect", [&](const auto&) -> platform::Result<int> {
        return network.host([&] { return VPNClientConnect(network.options(), &response); });
    });
    // Waits until the request has reached the server. A disconnect before that could find no
    // client yet and get -3.
    network.peer->requests.waitFor("/connect", platform::Context().withTimeout(20s));
    EXPECT_EQ(VPNClientDisconnect(), 1);
    // The interrupted connect reports -1 like any failed one. Waiting here also keeps `response`
    // alive until the call has ended.
    EXPECT_EQ(connecting.wait(), -1);
}

TEST(EngineTest, ASelfHealingCheckFindsTheServerToUse) {
    RIG_OR_SKIP();
    platform::Deployment deployment = platform::Deployment::current();
    // An address inside the tunnel. It is set before the connection is made, and nothing listens
    // on that port until the second part of the test.
    deployment.networkCheckTargets = {"10.8.0.1:17000"};
    platform::Deployment::setCurrent(deployment);
    Network network;
    ConnectResponse response{};
    ASSERT_EQ(network.host([&] { return VPNClientConnect(network.options(), &response); }), 1);
    const auto check = [&](bool force) { return network.host([=] { return CheckSelfhealing(force); }); };

    // The code tells just that the check was done; what it found comes as an event.
    EXPECT_EQ(check(false), 0);
    EXPECT_EQ(event(EngineEventSelfhealingNeedReconnect), "10.1.0.1"); // it still answers

    network.peer->selfHealingSettings.set({{{"vpn.tellun.example", {"10.1.0.9"}}}});
    // Opens the port that the network check tries. From here on an unforced check reports a
    // failure with an empty text, while a forced one with the same settings goes on to the second
    // address.
    ASSERT_TRUE(network.peer->listen(peer::TransportType::tcp17000, false));
    EXPECT_EQ(check(false), 0);
    EXPECT_EQ(event(EngineEventSelfhealingFailure), "");
    EXPECT_EQ(check(true), 0);
    EXPECT_EQ(event(EngineEventSelfhealingNeedReconnect), "10.1.0.9");

    network.peer->selfHealingSettings.set({});
    // With no settings to be had, even a forced check fails: the code is -2 and the event comes as
    // well.
    EXPECT_EQ(check(true), -2);
    EXPECT_EQ(event(EngineEventSelfhealingFailure), "");
    EXPECT_EQ(network.host([] { return VPNClientDisconnect(); }), 1);
}

// MARK: the DNS filter

namespace {

struct FilterService {
    FilterService() { server.service.setCategories("bad.example", 4); }
    DNSFilterOptions options() {
        DNSFilterOptions made{};
        made.server_url = url.c_str();
        made.server_name = peer::WebFilterServer::hostname;
        made.credentials = "user:password";
        made.categories = 4;
        made.blocked = &holder;
        return made;
    }
    peer::WebFilterServer server;
    // Kept as a member because the options hold a bare pointer to its characters.
    std::string url = server.url();
    // Passed by address, so the engine calls back through this very object while the filter is on.
    BlockedCallbackHolder holder{onBlocked, nullptr};
};

Bytes query(const std::string& name) {
    // The fixed identifier is enough, as each query goes out on a socket of its own. The last
    // number of the question is class 1, Internet.
    Message message;
    message.Identifier = 7;
    message.Question = {{name, engine::dns::A::typeCode, 1}};
    Bytes buffer(1000);
    const auto packed = *message.Pack(buffer);
    return Bytes(packed.begin(), packed.end());
}

} // namespace

TEST(EngineTest, AnswersBlockedNamesWithoutTheServer) {
    RIG_OR_SKIP();
    Network network;
    ConnectResponse response{};
    ASSERT_EQ(network.host([&] { return VPNClientConnect(network.options(), &response); }), 1);
    // The service is asked from this thread's network, where it runs.
    FilterService service;
    DNSFilterOptions options = service.options();
    EXPECT_EQ(VPNClientEnableDNSFilter(nullptr), 2);
    ASSERT_EQ(VPNClientEnableDNSFilter(&options), 0);
    EXPECT_EQ(VPNClientEnableDNSFilter(&options), 3);

    const auto ask = [&](const std::string& name) {
        return network.host([&] {
            const auto socket = platform::dialUdp(*platform::SocketAddress::parse("10.8.0.1:53"), {});
            const auto context = platform::Context().withTimeout(10s);
            EXPECT_TRUE(platform::send(*socket, query(name), context));
            Bytes answer(1500);
            const auto size = platform::receive(*socket, answer, context);
            Message message;
            if (!size) return std::size_t(99);
            EXPECT_TRUE(message.Unpack(platform::ByteView(answer).first(*size)));
            return message.Answer.size();
        });
    };
    // The one record is the filter's own, as the server has no resolver that could have made it.
    EXPECT_EQ(ask("bad.example"), 1u);
    EXPECT_EQ(blocked.take(platform::Context().withTimeout(10s)), "bad.example");
    // Others reach the server, which has no resolver: its host refuses them.
    EXPECT_EQ(ask("good.example"), 99u);

    // The three codes tell the states apart: 0 ends a running filter, 3 finds a connection without
    // one, and 1 finds no connection.
    EXPECT_EQ(VPNClientDisableDNSFilter(), 0);
    EXPECT_EQ(VPNClientDisableDNSFilter(), 3);
    EXPECT_EQ(network.host([] { return VPNClientDisconnect(); }), 1);
    EXPECT_EQ(VPNClientDisableDNSFilter(), 1);
}

TEST(EngineTest, ASecondDnsOnlyTunnelTakesTheFirstOnesPlace) {
    FilterService service;
    DNSFilterOptions options = service.options();
    auto resolver = std::move(*peer::Resolver::start(
        [](const peer::Resolver::Query& asked, const auto&) { return std::vector{peer::addressFor(asked.message)}; }));
    const std::string address = resolver->address();
    ResolveOptions resolve{address.c_str(), 0};
    // A sequenced-packet pair keeps packet boundaries as a tunnel device does. The end that is
    // returned plays the computer's side.
    const auto turnOn = [&] {
        int pair[2];
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
        EXPECT_EQ(DNSTunOn(pair[1], &resolve, &options), 0);
        ::close(pair[1]); // the engine has its own
        return std::make_unique<platform::Tun>(Descriptor(pair[0]));
    };
    EXPECT_EQ(DNSTunOff(), 1);
    // A bad descriptor gives 1, missing resolver options give 2. Neither leaves a tunnel on.
    EXPECT_EQ(DNSTunOn(-1, &resolve, &options), 1);
    EXPECT_EQ(DNSTunOn(0, nullptr, &options), 2);
    // Has to stay open until the poll below: a hang-up is seen from this end.
    const auto first = turnOn();
    const auto second = turnOn();
    pollfd closed{first->descriptor(), POLLHUP, 0};
    EXPECT_EQ(::poll(&closed, 1, 10'000), 1); // nobody reads there any more
    // Credentials are a user and a password joined by a colon. A text without one is refused, and
    // the tunnel stays on, as the next call shows.
    EXPECT_EQ(DNSFilterSetCredentials("without a colon"), 2);
    EXPECT_EQ(DNSTunOff(), 0);
    EXPECT_EQ(DNSTunOff(), 1);
}
