/*
 * Drives the UDP layer over loopback sockets: the packet reader and writer alone, then a transport
 * with live echo servers, and last the table that hands packets to connections, which needs no
 * socket. A test binds a descriptor, gives it to RawConn or Transport and watches what comes out
 * at the other end. Closing is part of the contract: connections end with errTransportClosed, and
 * so does a later Dial.
 */
#include "engine/quic/net/Transport.h"

#include "engine/quic/net/BlockingStream.h"
#include "engine/quic/support/QuicServer.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

/// A socket on a free port of `host`.
platform::Descriptor boundSocket(const char* host) {
    const auto address = *SocketAddress::from(host, 0);
    platform::Descriptor socket(::socket(address.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(::bind(socket.get(), address.data(), address.size()), 0);
    return socket;
}

/// The next datagram; nothing after 1 s.
std::optional<receivedPacket> read(const RawConn& conn) {
    pollfd arrival{conn.descriptor(), POLLIN, 0};
    ::poll(&arrival, 1, 1000);
    // An error from the socket and an empty queue both come back as nothing. After a timeout this
    // call has to return without waiting.
    return conn.ReadPacket().value_or(std::nullopt);
}

SocketAddress loopback(const RawConn& conn) { return *SocketAddress::from("127.0.0.1", conn.LocalAddr().port()); }

} // namespace

TEST(RawConnTest, CarriesMarksAndAddressesAndSurvivesDatagramsThatAreTooLong) {
    // The third pair sends IPv4 to an IPv6 wildcard socket; the addresses it reports must still
    // equal plain IPv4 ones.
    for (auto [any, own] : {std::pair{"0.0.0.0", "127.0.0.1"}, {"::", "::1"}, {"::", "127.0.0.1"}}) {
        const auto server = RawConn::wrapConn(boundSocket(any), Logger());
        const auto client = RawConn::wrapConn(boundSocket(own), Logger());
        ASSERT_TRUE(server && client);
        const auto address = *SocketAddress::from(own, server->LocalAddr().port());
        EXPECT_TRUE(client->capabilities().DF && client->capabilities().ECN);
        // UDP's length field ends at 65,535, so 70,000 bytes can't leave. The write still reports
        // success: an oversized packet counts as lost on the way and the connection lives on.
        EXPECT_TRUE(*client->WritePacket(Bytes(70'000, 1), address, ECN::ECT0)) << "lost";
        for (ECN ecn : {ECN::NotECT, ECN::ECT0, ECN::ECT1, ECN::CE}) {
            EXPECT_TRUE(*client->WritePacket(Bytes{1, 2, 3}, address, ecn));
            const auto received = read(*server);
            ASSERT_TRUE(received) << own;
            EXPECT_EQ(received->data, (Bytes{1, 2, 3}));
            EXPECT_EQ(received->ecn, ecn) << own;
            EXPECT_EQ(received->remoteAddr, client->LocalAddr());
            ASSERT_TRUE(received->info.addr) << own;
            EXPECT_EQ(*received->info.addr, *SocketAddress::from(own, 0));
            // Passing the received info back names the local address to answer from, since a
            // socket bound to a wildcard has none of its own.
            EXPECT_TRUE(*server->WritePacket(Bytes{4}, received->remoteAddr, ecn, received->info));
            EXPECT_EQ(read(*client)->ecn, ecn) << own;
        }
        // Four reads took the four small datagrams; anything left would come from the oversized
        // one.
        EXPECT_EQ(*server->ReadPacket(), std::nullopt);
    }
}

TEST(TransportTest, ServesSeveralConnectionsOverOneSocket) {
    QuicServer server(std::make_shared<Echo>()), other(std::make_shared<Echo>());
    auto transport = Transport::create(boundSocket("0.0.0.0"), {});
    ASSERT_TRUE(transport);
    const auto context = platform::Context().withTimeout(10s);
    std::vector<std::shared_ptr<Conn>> conns;
    auto tls = clientTlsSettings();
    tls.serverName.clear(); // that of the host counts
    // Two connections share one remote address, so the address alone can't tell their packets
    // apart.
    for (const auto& address : {server.address(), server.address(), other.address()}) {
        auto conn = (*transport)->Dial(context, address, std::string(testHostname) + ":443", tls);
        ASSERT_TRUE(conn) << conn.error().text();
        conns.push_back(*conn);
    }
    for (std::uint8_t i = 0; i < 3; ++i) {
        auto stream = OpenStreamSync(context, conns[i]);
        ASSERT_TRUE(stream);
        (*stream)->Write(Bytes{i});
        std::array<std::uint8_t, 2> echo;
        EXPECT_EQ((*stream)->Read(echo).count, 1u);
        EXPECT_EQ(echo[0], i);
    }
    conns.pop_back(); // ends without disturbing the others
    EXPECT_FALSE(conns[0]->Context().done());
    (*transport)->Close();
    EXPECT_TRUE(conns[0]->Context().error()->is(errTransportClosed));
    EXPECT_TRUE(conns[1]->Context().done());
    (*transport)->Close();
    EXPECT_TRUE((*transport)->Dial(context, server.address(), "", clientTlsSettings()).error().is(errTransportClosed));
}

TEST(TransportTest, RefusesConnectionIDsThatNoPacketCanCarry) {
    // QUIC version 1 allows IDs of 0 to 20 bytes; these are the values just outside.
    for (int length : {-1, 21})
        EXPECT_FALSE(Transport::create(boundSocket("127.0.0.1"), {.ConnectionIDLength = length}));
}

TEST(TransportTest, ClosesWhileOthersDial) {
    QuicServer server(std::make_shared<Echo>());
    for (int round = 0; round < 20; ++round) {
        auto transport = Transport::create(boundSocket("127.0.0.1"), {});
        ASSERT_TRUE(transport);
        std::vector<platform::Task<>> dials;
        // The unknown groups make a dial fail by itself, which mixes failures with real handshakes
        // while Close runs.
        for (const char* group : {"X25519MLKEM768", "no such group", "no such group"})
            dials.emplace_back("dial", [&, group](const platform::Context& context) {
                auto tls = clientTlsSettings();
                tls.groups = {group};
                // Other errors and successes just lead to the next attempt. Only
                // errTransportClosed ends the task, so Dial has to return it once the transport is
                // closed.
                for (bool closed = false; !closed;) {
                    const auto conn = (*transport)->Dial(context, server.address(), "", tls);
                    closed = !conn && conn.error().is(errTransportClosed);
                }
            });
        platform::Context().sleep(round * 1ms);
        (*transport)->Close();
        // The tasks hold references to the transport and the server, so they have to finish before
        // the round's variables go.
        for (const auto& dial : dials) dial.wait();
    }
}

TEST(TransportTest, TellsPeersOfForgottenConnections) {
    const StatelessResetKey key{1, 2, 3};
    auto transport = Transport::create(boundSocket("127.0.0.1"), {.StatelessResetKey = key});
    const auto peer = RawConn::wrapConn(boundSocket("127.0.0.1"), Logger());
    ASSERT_TRUE(transport && peer);
    const SocketAddress address = loopback((*transport)->socket());
    auto ask = [&](std::size_t size) {
        Bytes datagram(size, 7);
        // A short header: the top bit is clear and the next one set. The four bytes after it, all
        // 7, are read as the connection ID, which this transport doesn't know.
        datagram[0] = 0x40;
        ASSERT_TRUE(*peer->WritePacket(datagram, address));
    };
    ask(42); // too small: two endpoints might answer each other for ever
    ask(43);
    const auto reset = read(*peer);
    ASSERT_TRUE(reset);
    // One byte shorter than the 43 it answers, so that resets answering resets shrink until they
    // stop.
    ASSERT_EQ(reset->data.size(), 42u);
    EXPECT_EQ(reset->data[0] & 0xc0, 0x40);
    const StatelessResetToken token = StatelessResetter::create(key)->GetStatelessResetToken(ConnectionID(Bytes(4, 7)));
    EXPECT_TRUE(std::ranges::equal(ByteView(reset->data).last(16), token));
    EXPECT_EQ(*peer->ReadPacket(), std::nullopt);
}

TEST(PacketHandlerMapTest, FindsConnectionsByTheirTokensAndAnswersForClosedOnes) {
    struct Handler : packetHandler {
        void handlePacket(receivedPacket) override { ++packets; }
        void destroy(const platform::Error& error) override { end = error; }
        void waitForEnd() override {}
        int packets = 0;
        std::optional<platform::Error> end;
    };
    PacketHandlerMap map{Logger()};
    const auto handler = std::make_shared<Handler>();
    const ConnectionID first(Bytes{1}), second(Bytes{2});
    const SocketAddress server = *SocketAddress::parse("192.0.2.1:443"),
                        stranger = *SocketAddress::parse("192.0.2.2:443");
    int answers = 0;
    auto receive = [&](const ConnectionID& id, const SocketAddress& from) {
        receivedPacket packet{.data = {0x40}, .remoteAddr = from};
        return map.Handle(id, packet, [&](ByteView) { ++answers; });
    };
    EXPECT_TRUE(map.Add(first, handler));
    EXPECT_FALSE(map.Add(first, handler));
    EXPECT_TRUE(map.Add(second, handler));
    EXPECT_TRUE(receive(second, server));
    EXPECT_EQ(handler->packets, 1);
    map.AddResetToken({5}, handler);
    EXPECT_EQ(map.FindByResetToken(StatelessResetToken{5}), handler);
    EXPECT_EQ(map.FindByResetToken(StatelessResetToken{6}), nullptr);
    // Two IDs lead to the same handler, but it's listed once.
    EXPECT_EQ(map.Close().size(), 1u);

    const auto closed = std::make_shared<closedConn>(std::vector{first, second}, Bytes{9}, server);
    map.ReplaceWithClosed(closed);
    // Both IDs draw on one counter. With a count per ID, the nine packets would split into 4 and 5
    // and bring 3 + 3 answers.
    for (int i = 0; i < 9; ++i) EXPECT_TRUE(receive(i % 2 ? first : second, server));
    EXPECT_EQ(answers, 4) << "to the 1st, 2nd, 4th and 8th";
    // Nine more would take the count to 18, past the 16th, which would be due an answer if the
    // address didn't matter.
    for (int i = 0; i < 9; ++i) receive(first, stranger);
    EXPECT_EQ(answers, 4);
    map.RemoveClosed(*closed);
    EXPECT_FALSE(receive(first, server));
}
