/*
 * Drives the DNS filter through the engine's C interface, once beside a VPN connection and
 * otherwise as a tunnel of its own. A test web filter puts one domain into category 4, the
 * category that the options ask to block; the callback hands the blocked name to a channel where
 * the test picks it up. Socket pairs stand in for tunnel devices where no VPN is needed. The
 * engine's filter state outlives a single call, so each test turns off what it turned on, and the
 * expected codes depend on the order of the calls.
 */
#include "FewDescriptors.h"
#include "Network.h"
#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "peer/dns/Resolver.h"
#include "peer/dns/WebFilter.h"
#include "platform/Dial.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>

using namespace std::chrono_literals;
using engine::dns::Message;
using platform::Bytes;
using platform::Descriptor;

namespace {

platform::Channel<std::string> blocked(100);
// Copies the name into a string at once, so nothing points to the engine's text after the callback
// returns.
void onBlocked(void*, char* domain, std::uint64_t) { blocked.tryPut(std::string(domain)); }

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
    // Declared before `url`, which is made from it. The options point into `url` and `holder`, so
    // this object has to stay in place for as long as they are used.
    peer::WebFilterServer server;
    std::string url = server.url();
    BlockedCallbackHolder holder{onBlocked, nullptr};
};

Bytes query(const std::string& name) {
    Message message;
    message.Identifier = 7;
    message.Question = {{name, engine::dns::A::typeCode, 1}};
    Bytes buffer(1000);
    const auto packed = *message.Pack(buffer);
    // Takes just the packed part; the buffer is larger than the message and ends with this
    // function.
    return Bytes(packed.begin(), packed.end());
}

} // namespace

TEST(DNSFilterTest, AnswersBlockedNamesWithoutTheServer) {
    RIG_OR_SKIP();
    Network network;
    ASSERT_EQ(network.connect(), 1);
    // Whichever of the engine's threads asks the service, it is in this network.
    const auto service = network.host([] { return std::make_unique<FilterService>(); });
    DNSFilterOptions options = service->options();
    // Missing options give 2, and a second filter on the same connection gives 3.
    EXPECT_EQ(VPNClientEnableDNSFilter(nullptr), 2);
    ASSERT_EQ(network.host([&] { return VPNClientEnableDNSFilter(&options); }), 0);
    EXPECT_EQ(VPNClientEnableDNSFilter(&options), 3);

    const auto ask = [&](const std::string& name) {
        return network.host([&] {
            const auto socket = platform::dialUdp(*platform::SocketAddress::parse("10.8.0.1:53"), {});
            const auto context = platform::Context().withTimeout(10s);
            EXPECT_TRUE(platform::send(*socket, query(name), context));
            Bytes answer(1500);
            const auto size = platform::receive(*socket, answer, context);
            Message message;
            // No reply gives 99, a count that can't be confused with an answer that holds no
            // records, which gives 0.
            if (!size) return std::size_t(99);
            EXPECT_TRUE(message.Unpack(platform::ByteView(answer).first(*size)));
            return message.Answer.size();
        });
    };
    EXPECT_EQ(ask("bad.example"), 1u);
    EXPECT_EQ(blocked.take(platform::Context().withTimeout(10s)), "bad.example");
    // Others reach the server, which has no resolver: its host refuses them.
    EXPECT_EQ(ask("good.example"), 99u);

    // A pause may begin a filter of its own before the VPN's has ended.
    ResolveOptions resolve{"127.0.0.1:1", 1};
    int pair[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
    // Each end closes itself when the test leaves, also after a failed assertion.
    const Descriptor tunnel(pair[0]), computer(pair[1]);
    EXPECT_EQ(DNSTunOn(tunnel.get(), &resolve, &options), 0);
    // Ends the tunnel's filter too. DNSTunOff still returns 0 afterwards, while a second disable
    // finds nothing to end and returns 3.
    EXPECT_EQ(VPNClientDisableDNSFilter(), 0);
    EXPECT_EQ(DNSTunOff(), 0) << "it ended with the VPN's";
    EXPECT_EQ(VPNClientDisableDNSFilter(), 3);
    EXPECT_EQ(network.disconnect(), 1);
    // Without a connection the code is 1, not the 3 for a connection without a filter.
    EXPECT_EQ(VPNClientDisableDNSFilter(), 1);
}

TEST(DNSFilterTest, TellsWhyTheServiceCantBeUsed) {
    FilterService service;
    DNSFilterOptions options = service.options();
    options.server_timeout = 1;
    EXPECT_EQ(DNSFilterCheck(&options), 0);
    service.server.service.setCredentials("user:another");
    EXPECT_EQ(DNSFilterCheck(&options), 2);
    service.server.faults.set({.silent = true});
    EXPECT_EQ(DNSFilterCheck(&options), 1);
    // The server is still silent and the password still wrong, yet the result is 3: a name that
    // doesn't match shows before any answer is needed.
    options.server_name = "other.example";
    EXPECT_EQ(DNSFilterCheck(&options), 3);
}

TEST(DNSFilterTest, ASecondDnsOnlyTunnelTakesTheFirstOnesPlace) {
    FilterService service;
    DNSFilterOptions options = service.options();
    auto resolver = std::move(*peer::Resolver::start(
        [](const peer::Resolver::Query& asked, const auto&) { return std::vector{peer::addressFor(asked.message)}; }));
    // The options keep a bare pointer to this text, so it needs a name that lives as long as they
    // do.
    const std::string address = resolver->address();
    ResolveOptions resolve{address.c_str(), 0};
    const auto turnOn = [&] {
        int pair[2];
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
        EXPECT_EQ(DNSTunOn(pair[1], &resolve, &options), 0);
        ::close(pair[1]); // the engine has its own
        return std::make_unique<platform::Tun>(Descriptor(pair[0]));
    };
    EXPECT_EQ(DNSTunOff(), 1);
    EXPECT_EQ(DNSTunOn(-1, &resolve, &options), 1);
    EXPECT_EQ(DNSTunOn(0, nullptr, &options), 2);
    const auto first = turnOn();
    const auto second = turnOn();
    // A hang-up is reported once no descriptor for the other end is left. The test has closed its
    // own, so this proves that the engine let go of the first tunnel when the second began.
    pollfd closed{first->descriptor(), POLLHUP, 0};
    EXPECT_EQ(::poll(&closed, 1, 10'000), 1); // nobody reads there any more
    EXPECT_EQ(DNSFilterSetCredentials("without a colon"), 2);
    // One call is enough, since the second tunnel replaced the first; the next finds none.
    EXPECT_EQ(DNSTunOff(), 0);
    EXPECT_EQ(DNSTunOff(), 1);
}

TEST(DNSFilterTest, StopsAlsoWhereDescriptorsWereShort) {
    DNSFilterOptions options{};
    options.server_url = "https://127.0.0.1:1";
    options.credentials = "user:password";
    ResolveOptions resolve{"127.0.0.1:1", 1};
    int pair[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, pair), 0);
    const Descriptor tunnel(pair[0]), computer(pair[1]);
    withFewDescriptors(8, [&] {
        // With so few descriptors left the start may succeed or fail. Either will do, as long as
        // DNSTunOff agrees with it.
        const bool isOn = DNSTunOn(tunnel.get(), &resolve, &options) == 0;
        ::send(computer.get(), "x", 1, 0);
        // Looks at the engine's end of the pair. Once the byte is gone from there, its thread is
        // reading, and the stop below meets it at work.
        pollfd unread{tunnel.get(), POLLIN, 0};
        while (isOn && ::poll(&unread, 1, 0) > 0) std::this_thread::yield(); // until its thread reads
        EXPECT_EQ(DNSTunOff(), isOn ? 0 : 1);
    });
}
