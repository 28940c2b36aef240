#include "Link.h"

using namespace engine::quic;
using testing::ElementsAre;

TEST(ConnectionTest, AViolationEndsTheConnection) {
    using enum EncryptionLevel;
    struct {
        const char* what;
        EncryptionLevel level;
        std::vector<Frame> frames;
        ScriptedServer::PacketOptions options;
        const char* error;
    } cases[] = {
        {"frame at the wrong level",
         Handshake,
         {MaxDataFrame{5}},
         {},
         "FRAME_ENCODING_ERROR (local) (frame type: 0x10): 16 not allowed at encryption level Handshake"},
        {"empty packet", OneRTT, {}, {}, "PROTOCOL_VIOLATION (local): empty packet"},
        {"reserved bits",
         OneRTT,
         {PingFrame{}},
         {.extraBits = 0x08},
         "PROTOCOL_VIOLATION (local): invalid reserved bits"},
        {"ACK of the future",
         OneRTT,
         {AckFrame{{{50, 50}}}},
         {},
         "PROTOCOL_VIOLATION (local): received ACK for an unsent packet"},
        {"PATH_RESPONSE",
         OneRTT,
         {PathResponseFrame{}},
         {},
         "PROTOCOL_VIOLATION (local): unexpected PATH_RESPONSE frame"},
        {"bidirectional stream",
         OneRTT,
         {StreamFrame{.StreamID = 1, .Data = {1}}},
         {},
         "STREAM_LIMIT_ERROR (local): peer tried to open stream 1 (current limit: -1)"},
        {"too much data",
         OneRTT,
         {StreamFrame{.StreamID = 3, .Offset = 600'000, .Data = {1}}},
         {},
         "FLOW_CONTROL_ERROR (local): received 600001 bytes on stream 3, allowed 524288 bytes"},
        {"retired ID",
         OneRTT,
         {RetireConnectionIDFrame{1}},
         {},
         "PROTOCOL_VIOLATION (local): retired connection ID 1 (highest issued: 0)"},
        {"closed by the server",
         OneRTT,
         {ConnectionCloseFrame{.IsApplicationError = true, .ErrorCode = 256, .ReasonPhrase = "bye"}},
         {},
         "Application error 0x100 (remote): bye"},
    };
    for (auto& [what, level, frames, options, error] : cases) {
        Link link;
        link.config.MaxIncomingStreams = -1;
        if (level == Handshake) {
            link.dial();
            link.exchange();
            link.server.answers();
        } else {
            link.connect();
        }
        link.toClient(link.server.packet(level, frames, options));
        if (level == Handshake) { // its keys come with the first answer
            EXPECT_EQ(link.error(), "") << what;
            continue;
        }
        EXPECT_EQ(link.error(), error) << what;
        const bool isRemote = std::string(error).find("(remote)") != std::string::npos;
        EXPECT_EQ(link.client->finish().has_value(), !isRemote) << what;
    }
}

TEST(ConnectionTest, UnreadablePacketsAreDropped) {
    Link link;
    link.connect();
    Bytes packet = link.server.packet(EncryptionLevel::OneRTT, {PingFrame{}}, {.extraBits = 0x08});
    packet.back() ^= 1; // not authentic, so that its reserved bits don't matter
    link.toClient(packet);
    link.toClient(Bytes(20, 0x40));
    link.toClient(Bytes(1200, 0xc0));
    link.toClient(Bytes{});
    EXPECT_EQ(link.error(), "");
    const Bytes once = link.server.packet(EncryptionLevel::OneRTT, {StreamFrame{.StreamID = 3, .Data = {1}}});
    link.toClient(once);
    link.toClient(once);
    EXPECT_EQ(link.error(), "") << "a repeated packet is not read again";
}

TEST(ConnectionTest, AStatelessResetEndsItWithoutAWord) {
    Link link;
    const StatelessResetToken token{1, 2, 3};
    link.server.adjustParameters = [&](TransportParameters& p) { p.StatelessResetToken = token; };
    link.connect();
    for (std::size_t size : {20u, 21u}) {
        Bytes reset(size, 0x55);
        std::copy(token.begin(), token.end(), reset.end() - 16);
        link.toClient(reset);
        EXPECT_EQ(link.error(), size == 21 ? StatelessResetError.text() : "");
    }
    EXPECT_FALSE(link.client->finish());
}

TEST(ConnectionTest, AcknowledgesInTime) {
    Link link;
    link.config.DisablePathMTUDiscovery = true;
    link.connect();
    link.toClient(link.server.packet(EncryptionLevel::OneRTT, {PingFrame{}}));
    EXPECT_THAT(link.exchange(), ElementsAre());
    EXPECT_EQ(link.client->nextDeadline(), link.now + 25ms);
    link.sleepUntilDeadline();
    auto packets = link.exchange();
    ASSERT_EQ(packets.size(), 1u);
    EXPECT_EQ(describe(packets[0]), "1-RTT: AckFrame");

    // A server that only sends would never learn that its acknowledgements arrive.
    int withoutPing = 0;
    for (;; ++withoutPing) {
        for (int i = 0; i < 2; ++i) link.toClient(link.server.packet(EncryptionLevel::OneRTT, {PingFrame{}}));
        packets = link.exchange();
        ASSERT_EQ(packets.size(), 1u);
        if (describe(packets[0]) != "1-RTT: AckFrame") break;
    }
    EXPECT_EQ(describe(packets[0]), "1-RTT: AckFrame, PingFrame");
    EXPECT_LE(withoutPing, 19);
}

TEST(ConnectionTest, LostDataIsSentAgain) {
    Link link;
    link.connect();
    link.client->Streams().OpenStreamSync(
        [](Result<StreamPointer> stream) { ASSERT_TRUE((*stream)->send->Write(Bytes(10, 1))); });
    link.flush(); // lost
    const Time sent = link.now;
    link.sleepUntilDeadline();
    EXPECT_GT(link.now, sent);
    auto packets = link.exchange();
    ASSERT_FALSE(packets.empty());
    EXPECT_EQ(describe(packets[0]), "1-RTT: StreamFrame");
}

TEST(ConnectionTest, FindsTheLargestDatagram) {
    Link link;
    link.connect();
    std::vector<std::size_t> probes;
    for (int i = 0; i < 100; ++i) {
        link.now += 100ms;
        link.client->onTimer(link.now);
        link.exchange();
        for (const Bytes& datagram : link.lastSent)
            if (datagram.size() > 1280) probes.push_back(datagram.size());
        link.toClient(link.server.packet(EncryptionLevel::OneRTT, {link.server.ack(EncryptionLevel::OneRTT)}));
    }
    EXPECT_THAT(probes, ElementsAre(1366, 1409, 1430, 1441));
}

TEST(ConnectionTest, NeverExceedsWhatTheServerTakes) {
    Link link;
    link.server.adjustParameters = [](TransportParameters& p) { p.MaxUDPPayloadSize = 1200; };
    link.connect();
    link.client->Streams().OpenStreamSync(
        [](Result<StreamPointer> stream) { ASSERT_TRUE((*stream)->send->Write(Bytes(5000, 1))); });
    ASSERT_GT(link.flush().size(), 3u);
    for (const Bytes& datagram : link.lastSent) EXPECT_LE(datagram.size(), 1200u);
}

TEST(ConnectionTest, KeepsAliveOrEnds) {
    for (bool keepAlive : {false, true}) {
        Link link;
        link.config.DisablePathMTUDiscovery = true;
        link.config.KeepAlivePeriod = keepAlive ? 10s : 0s;
        link.server.adjustParameters = [](TransportParameters& p) { p.MaxIdleTimeout = 12s; };
        link.connect();
        while (!link.client->Error() && link.now < Time(1h + 20s)) {
            link.sleepUntilDeadline();
            for (auto& packet : link.exchange()) {
                EXPECT_EQ(describe(packet), "1-RTT: PingFrame");
                EXPECT_EQ(link.now, link.lastReceived + 6s);
                link.toClient(link.server.packet(EncryptionLevel::OneRTT, {link.server.ack(EncryptionLevel::OneRTT)}));
            }
        }
        EXPECT_EQ(link.error(), keepAlive ? "" : IdleTimeoutError.text());
    }
}

TEST(DatagramTest, TravelOutsideTheStreams) {
    Link link;
    link.config.EnableDatagrams = true;
    link.server.adjustParameters = [](TransportParameters& p) { p.MaxDatagramFrameSize = 65535; };
    link.connect();
    EXPECT_TRUE(link.client->ConnectionState().SupportsDatagrams.Remote);
    auto tooLarge = link.client->SendDatagram(Bytes(1300));
    ASSERT_FALSE(tooLarge);
    EXPECT_EQ(tooLarge.error().as<DatagramTooLargeError>()->MaxDatagramPayloadSize, 1243);
    ASSERT_TRUE(link.client->SendDatagram(Bytes(1243)));
    ASSERT_TRUE(link.client->SendDatagram(Bytes(10)));
    std::vector<std::string> sent;
    for (const auto& packet : link.exchange()) sent.push_back(describe(packet));
    EXPECT_THAT(sent, ElementsAre("1-RTT: DatagramFrame", "1-RTT: DatagramFrame"));
    for (int i = 0; i < 32; ++i) ASSERT_TRUE(link.client->SendDatagram(Bytes(10)));
    EXPECT_TRUE(link.client->SendDatagram(Bytes(10)).error().is(ErrDatagramQueueFull));

    for (std::uint8_t i = 0; i < 130; ++i)
        link.toClient(link.server.packet(EncryptionLevel::OneRTT, {DatagramFrame{true, {i}}}));
    for (std::uint8_t i = 0; i < 128; ++i) ASSERT_EQ(**link.client->ReceiveDatagram(), Bytes{i});
    EXPECT_EQ(*link.client->ReceiveDatagram(), std::nullopt) << "the newest were dropped";

    Link plain;
    plain.connect();
    EXPECT_EQ(plain.client->SendDatagram(Bytes(10)).error().text(), "datagram support disabled");
    EXPECT_EQ(plain.client->ReceiveDatagram().error().text(), "datagram support disabled");
}

TEST(TokenTest, IsKeptForTheNextConnection) {
    struct Store : TokenStore {
        std::map<std::string, ClientToken> tokens;
        std::optional<ClientToken> Pop(const std::string& key) override {
            auto found = tokens.extract(key);
            return found ? std::optional(found.mapped()) : std::nullopt;
        }
        void Put(const std::string& key, ClientToken token) override { tokens[key] = std::move(token); }
    };
    const auto store = std::make_shared<Store>();
    Link first;
    first.config.TokenStore = store;
    first.connect();
    first.toClient(first.server.packet(EncryptionLevel::OneRTT, {NewTokenFrame{{1, 2, 3}}}));
    ASSERT_EQ(store->tokens.count(testHostname), 1u);
    Link second;
    second.config.TokenStore = store;
    second.dial();
    EXPECT_EQ(second.exchange().at(0).token, (Bytes{1, 2, 3}));
    EXPECT_TRUE(store->tokens.empty());
}

TEST(CloseTest, TellsEachLevelWhatItMayKnow) {
    Link link;
    link.dial();
    link.exchange();
    link.toClient(link.server.answers()); // 1-RTT keys exist, Initial keys still do
    link.client->CloseWithError(7, "secret " + std::string(5000, 'x'));
    auto goodbye = link.client->finish();
    ASSERT_TRUE(goodbye);
    EXPECT_EQ(goodbye->data.size(), 1280u);
    std::vector<std::string> seen;
    for (const auto& packet : link.server.receive(goodbye->data))
        for (const Frame& frame : packet.frames) seen.push_back(String(frame).substr(0, 110));
    ASSERT_FALSE(seen.empty());
    EXPECT_EQ(seen[0],
              "&wire.ConnectionCloseFrame{IsApplicationError: false, ErrorCode: 0xc, FrameType: 0x0, ReasonPhrase: }");
    EXPECT_EQ(link.client->Streams().OpenStream(StreamType::Bidi).error().as<ApplicationError>()->ErrorCode, 7u);
}

TEST(CloseTest, TellsOfAnUnfinishedHandshakeMessage) {
    Link link;
    link.dial();
    link.exchange();
    link.toClient(link.server.answers());
    link.exchange();
    link.toClient(link.server.packet(EncryptionLevel::Handshake, {CryptoFrame{20'000, {1}}})); // behind a gap
    link.toClient(link.server.packet(EncryptionLevel::OneRTT, {HandshakeDoneFrame{}}));
    EXPECT_EQ(link.error(),
              "PROTOCOL_VIOLATION (local): encryption level changed, but crypto stream has more data to read");
    const auto packets = link.server.receive(link.client->finish()->data);
    ASSERT_EQ(packets.size(), 1u);
    EXPECT_EQ(describe(packets[0]), "1-RTT: ConnectionCloseFrame");
}

TEST(CloseTest, ALongReasonIsCut) {
    Link link;
    link.connect();
    link.client->closeLocal(platform::Error(std::string(5000, 'x')));
    auto goodbye = link.client->finish();
    ASSERT_TRUE(goodbye);
    EXPECT_LE(goodbye->data.size(), 1280u);
    auto packets = link.server.receive(goodbye->data);
    const auto& close = std::get<ConnectionCloseFrame>(packets.at(0).frames.at(0));
    EXPECT_EQ(close.ErrorCode, 1u);
    EXPECT_GT(close.ReasonPhrase.size(), 1200u);
}
