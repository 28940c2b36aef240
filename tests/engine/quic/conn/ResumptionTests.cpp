/*
 * Tests session resumption and 0-RTT across two connections. firstConnection() runs a full
 * handshake and leaves a stored session in the cache; dialAgain() starts the next connection from
 * it and writes to a stream before the server has answered. The server's allow0RTT, set between
 * the two, decides whether it takes the early data. It has to be set before the server reads the
 * ClientHello.
 */
#include "Link.h"

using namespace engine::quic;
using testing::ElementsAre;

namespace {

struct Cache : SessionCache {
    std::map<std::string, StoredSession> sessions;
    std::optional<StoredSession> Get(const std::string& serverName) override {
        auto found = sessions.find(serverName);
        return found == sessions.end() ? std::nullopt : std::optional(found->second);
    }
    void Put(const std::string& serverName, StoredSession session) override {
        sessions[serverName] = std::move(session);
    }
};

/// A connection that leaves a session behind, and the start of the next one with a request on its way.
class ResumptionTest : public testing::Test {
protected:
    void firstConnection() {
        Link first;
        first.config.Sessions = cache;
        // Both servers share their TLS settings, so that the second one can read the ticket of the
        // first.
        first.server.tls = link.server.tls;
        first.server.allow0RTT = true;
        first.connect();
        first.toClient(first.server.answers()); // the ticket
        ASSERT_EQ(cache->sessions.count(testHostname), 1u) << first.error();
        // The first connection had no session to resume, so it cannot have used 0-RTT.
        EXPECT_FALSE(first.client->ConnectionState().Used0RTT);
    }
    void dialAgain() {
        link.config.Sessions = cache;
        link.allow0RTT = true;
        link.dial();
        // Fails here if the session was not accepted from the cache, before a stream is opened
        // without keys to send its data.
        ASSERT_TRUE(link.client->EarlyDataReady());
        stream = *link.client->Streams().OpenStream(StreamType::Bidi);
        ASSERT_TRUE(stream->send->Write(Bytes(10, 1)));
    }

    const std::shared_ptr<Cache> cache = std::make_shared<Cache>();
    Link link;
    StreamPointer stream;
};

} // namespace

TEST_F(ResumptionTest, EarlyDataLeavesWithTheClientHello) {
    firstConnection();
    link.server.allow0RTT = true;
    dialAgain();
    std::vector<std::string> sent;
    for (const auto& packet : link.exchange()) sent.push_back(describe(packet));
    EXPECT_THAT(sent, testing::Contains("0-RTT: StreamFrame"));
    link.toClient(link.server.answers());
    EXPECT_TRUE(link.client->HandshakeComplete()) << link.error();
    EXPECT_TRUE(link.client->ConnectionState().Used0RTT);
    EXPECT_FALSE(stream->send->Error());
}

TEST_F(ResumptionTest, AnEarlyCloseTellsItsReasonWithTheEarlyData) {
    firstConnection();
    link.server.allow0RTT = true;
    dialAgain();
    link.exchange();
    link.client->CloseWithError(7, "bye");
    // The close goes out at both levels in one datagram, as the client cannot know which of them
    // the server can read. Initial keys can be derived by anyone who sees the packet, so the
    // reason stands only in the 0-RTT packet.
    const auto packets = link.server.receive(link.client->finish()->data);
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(std::get<ConnectionCloseFrame>(packets[0].frames.at(0)).ReasonPhrase, "");
    EXPECT_EQ(packets[1].level, EncryptionLevel::ZeroRTT);
    EXPECT_EQ(std::get<ConnectionCloseFrame>(packets[1].frames.at(0)).ReasonPhrase, "bye");
}

TEST_F(ResumptionTest, RefusedEarlyDataEndsItsStreams) {
    firstConnection();
    // server.allow0RTT keeps its default here, so the handshake succeeds but the early data is
    // refused.
    dialAgain();
    link.exchange();
    link.toClient(link.server.answers());
    EXPECT_TRUE(link.client->HandshakeComplete()) << link.error();
    EXPECT_FALSE(link.client->ConnectionState().Used0RTT);
    EXPECT_TRUE(stream->send->Error()->is(Err0RTTRejected));
}

TEST_F(ResumptionTest, TheServerMustKeepItsOldLimits) {
    firstConnection();
    // It has forgotten that they were higher.
    constexpr std::size_t headLength = 9; // a mark and a revision
    Bytes& remembered = cache->sessions[testHostname].data;
    auto limits = *TransportParameters::UnmarshalFromSessionTicket(ByteView(remembered).subspan(headLength));
    // Doubling the remembered limit has the same effect as a server that halved its own. The first
    // bytes of the entry are kept, so that it still counts as valid.
    limits.InitialMaxData *= 2;
    remembered.resize(headLength);
    append(remembered, limits.MarshalForSessionTicket());
    link.server.allow0RTT = true;
    dialAgain();
    link.exchange();
    link.toClient(link.server.answers());
    EXPECT_EQ(link.error(), "PROTOCOL_VIOLATION (local): server sent reduced limits after accepting 0-RTT data");
}

TEST_F(ResumptionTest, ASpoiledSessionMeansAFullHandshake) {
    firstConnection();
    cache->sessions[testHostname] = {Bytes(100, 1), Bytes(100, 1)};
    // dialAgain() cannot be used, as it demands early data, which a session that cannot be read
    // does not give.
    link.config.Sessions = cache;
    link.allow0RTT = true;
    link.connect();
    EXPECT_TRUE(link.client->HandshakeComplete()) << link.error();
}
