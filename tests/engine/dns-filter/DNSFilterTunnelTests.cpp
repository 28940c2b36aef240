/*
 * Runs a tunnel's packet loop in a task and checks what comes back for DNS queries written to it
 * as IP packets. A socket pair stands in for the network interface: queries enter through
 * computer, the tunnel reads them at the other end, and its answers return the same way to reader.
 * Verdicts on names come from a local web filter server, and what is not blocked goes on to a
 * local resolver; tests make either of them fail. Log lines may arrive while a test runs, so a
 * mutex guards them.
 */
#include "engine/dns-filter/DNSFilterTunnel.h"

#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "peer/dns/Resolver.h"
#include "peer/dns/WebFilter.h"
#include "platform/packets/IpPacket.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>

namespace engine::dns_filter {
namespace {

using namespace std::chrono_literals;
using dns::Message;
using platform::Bytes;
using platform::ByteView;
using platform::Context;
using testing::Contains;
using testing::StartsWith;

Message question(const std::string& name, std::uint16_t id) {
    Message message;
    message.Identifier = id;
    message.Question = {{name, dns::A::typeCode, 1}};
    return message;
}

/// A query as the computer sends it into the tunnel: from port 40000 of one address to port 53 of another.
Bytes packetOf(const Message& query, bool overIPv6 = false) {
    Bytes buffer(1000);
    const ByteView payload = *query.Pack(buffer);
    // 28 bytes are an IPv4 header of 20 and a UDP header of 8; 48 are an IPv6 header of 40 and the
    // same 8. The first byte 0x45 means version 4 with a header of five 32-bit words.
    Bytes request(overIPv6 ? 48 : 28);
    request[0] = overIPv6 ? 0x60 : 0x45;
    request[overIPv6 ? 6 : 9] = platform::IpPacket::udp;
    // ResponseTo swaps the ports, so they go in the wrong way round: 53 to 40000 here becomes
    // 40000 to 53 in the packet returned.
    platform::put16(&request[request.size() - 8], 53); // answers are the only packets that can be built
    platform::put16(&request[request.size() - 6], 40'000);
    return *dnspacket::ResponseTo(request, payload);
}

class DNSFilterTunnelTest : public testing::Test {
protected:
    DNSFilterTunnelTest() {
        // SOCK_SEQPACKET keeps the bounds of each write, so one read takes one packet, as at a
        // real interface. A stream socket could run packets together.
        int pair[2];
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
        computer.emplace(platform::Descriptor(pair[0]));
        reader.emplace(*computer);
        // The tunnel gets pair[1] itself. This duplicate refers to the same socket end and keeps
        // it open after the tunnel has given up its descriptor.
        interface = platform::Descriptor(::dup(pair[1]));
        filterServer.service.setCategories("bad.example", 1);
        filter =
            std::move(*NewFilterWithOptions({.ServerURL = filterServer.url(), .ServerName = filterServer.hostname}));
        filter->SetCategories(1);
        tunnel = std::make_unique<DNSFilterTunnel>(
            platform::Descriptor(pair[1]), filter, std::move(*dns::NewDNSClient({resolver->address(), 0})),
            log::Logger([this](log::Level level, std::int64_t, const std::string& text) {
                if (level == log::LevelDebug) return;
                std::lock_guard guard(mutex);
                lines.push_back(text);
            }));
        loop = platform::Task<>("loop", [this](const Context&) { return tunnel->RoutineHandleTUNPackets(); });
    }
    // The body runs before any member is destroyed, so the loop is told to end while everything it
    // uses still exists.
    ~DNSFilterTunnelTest() override { tunnel->Close(); }

    void send(const Message& query, bool overIPv6 = false) { EXPECT_TRUE(computer->write(packetOf(query, overIPv6))); }

    /// The next answer that comes back.
    Message receive() {
        // A packet that an earlier fill left in the reader must be taken first: the socket no
        // longer holds it, and polling for it would time out.
        auto packet = reader->next();
        if (packet.empty()) {
            pollfd readable{computer->descriptor(), POLLIN, 0};
            EXPECT_EQ(::poll(&readable, 1, 10'000), 1) << "no answer";
            reader->fill();
            packet = reader->next();
        }
        const auto layout = platform::IpPacket::parse(packet);
        Message answer;
        if (layout) {
            EXPECT_TRUE(hasRightChecksums(packet, *layout));
            // Bytes 2 and 3 of the UDP header are the destination port, which must be the one the
            // query came from.
            EXPECT_EQ(platform::get16(&packet[layout->transport + 2]), 40'000);
            EXPECT_TRUE(answer.Unpack(packet.subspan(layout->payload)));
        }
        return answer;
    }

    std::vector<std::string> logged() {
        std::lock_guard guard(mutex);
        return lines;
    }

    std::mutex mutex;
    std::vector<std::string> lines;
    // Members are destroyed from the last to the first: loop and tunnel go before the filter, and
    // the two servers outlive them all.
    peer::WebFilterServer filterServer;
    std::atomic<bool> resolverAnswers = true;
    std::unique_ptr<peer::Resolver> resolver =
        std::move(*peer::Resolver::start([this](const peer::Resolver::Query& query, const Context&) {
            return resolverAnswers ? std::vector{peer::addressFor(query.message)} : std::vector<Message>();
        }));
    std::optional<platform::Tun> computer;
    std::optional<platform::TunReader> reader;
    platform::Descriptor interface; // as the host keeps it
    std::shared_ptr<Filter> filter;
    std::unique_ptr<DNSFilterTunnel> tunnel;
    platform::Task<> loop;
};

TEST_F(DNSFilterTunnelTest, AnswersBlockedNamesAndForwardsOthers) {
    // Four bytes cannot hold an IPv4 header. The tunnel must log the packet and read on, which the
    // queries after it show.
    computer->write(Bytes{0x45, 0, 0, 20});
    for (bool overIPv6 : {false, true}) {
        send(question("bad.example", 1), overIPv6);
        Message answer = receive();
        EXPECT_EQ(answer.Identifier, 1);
        EXPECT_EQ(std::get<dns::A>(answer.Answer.at(0)).IPv4, (Bytes{127, 0, 0, 1}));
        // Only good.example may reach the resolver: nothing has been forwarded in the first round,
        // and one query, that of the first round, in the second.
        EXPECT_EQ(resolver->queries().size(), overIPv6 ? 1u : 0u);

        send(question("good.example", 2), overIPv6);
        answer = receive();
        EXPECT_EQ(answer.Identifier, 2);
        EXPECT_EQ(std::get<dns::A>(answer.Answer.at(0)).IPv4, (Bytes{192, 0, 2, 77}));
    }
    EXPECT_THAT(logged(), Contains("unsupported packet; packet: 4 bytes"));
}

TEST_F(DNSFilterTunnelTest, AFailedServiceHarmsNobody) {
    // Without a verdict the query is forwarded like any other, so even a name that would be
    // blocked gets the resolver's answer.
    filterServer.faults.set({.status = 500});
    send(question("bad.example", 1));
    EXPECT_EQ(receive().ResponseCode, 0);
    EXPECT_THAT(logged(), Contains("resolve blocked: got response status code 500; id: 1"));

    // Now neither server helps. The tunnel itself must reply with code 2, server failure, and keep
    // the identifier and question so that the asker can match it.
    resolver.reset();
    send(question("bad.example", 2));
    const Message answer = receive();
    EXPECT_EQ(answer.Identifier, 2);
    EXPECT_EQ(answer.ResponseCode, 2);
    EXPECT_EQ(answer.Question.size(), 1u);
    EXPECT_THAT(logged(), Contains(StartsWith("resolve: query: ")));
}

TEST_F(DNSFilterTunnelTest, ASilentServiceHoldsUpNoNameAndEndsAtOnce) {
    // This first query makes the filter remember its verdict on bad.example, so the later one
    // needs no answer from the silent service.
    send(question("bad.example", 1));
    receive();
    filterServer.faults.set({.silent = true});
    for (std::uint16_t id = 100; id < 200; ++id) send(question("name" + std::to_string(id), id));
    send(question("bad.example", 3));
    // Query 3 was sent after a hundred that wait for a verdict, yet its answer comes first.
    Message answer = receive();
    EXPECT_EQ(answer.Identifier, 3);
    EXPECT_EQ(std::get<dns::A>(answer.Answer.at(0)).IPv4.at(0), 127);
    const auto start = platform::Clock::system().now();
    // The waiting queries are let through in no fixed order, so only the range of their
    // identifiers is checked.
    for (int i = 0; i < 100; ++i) EXPECT_GE(receive().Identifier, 100);
    EXPECT_LT(platform::Clock::system().now() - start, 4s);

    // Closing again must do no harm, and the loop must end without an error.
    tunnel->Close();
    tunnel->Close();
    auto ended = loop.wait(Context().withTimeout(10s));
    EXPECT_TRUE(ended) << ended.error().text();
    // Packets that come now are for whoever uses the interface next.
    const Bytes late = packetOf(question("late", 5));
    computer->write(late);
    Bytes buffer(1000);
    // The read yields four bytes more than the packet, a prefix that the write put before it. Had
    // the loop still been reading, it could have taken the packet instead.
    EXPECT_EQ(::read(interface.get(), buffer.data(), buffer.size()), static_cast<ssize_t>(4 + late.size()));
    EXPECT_EQ(tunnel->RoutineHandleTUNPackets().error().text(), "dns filter tunnel is closed");
}

TEST_F(DNSFilterTunnelTest, EndsWithItsInterface) {
    // Closing the computer's end makes the tunnel's read fail. The loop then returns that error,
    // and the filter is found closed although nobody called Close on the tunnel.
    computer.reset();
    auto ended = loop.wait(Context().withTimeout(10s));
    EXPECT_THAT(ended.error().text(), StartsWith("tun read: "));
    EXPECT_TRUE(filter->LookUp(question("a", 1)).error().is(ErrFilterClosed));
}

} // namespace
} // namespace engine::dns_filter
