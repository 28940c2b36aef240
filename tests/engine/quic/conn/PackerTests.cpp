/*
 * Tests PacketPacker on the real objects it takes its frames and keys from, without a Connection
 * around them. The fixture's constructor runs the handshake by hand: TLS events fill the crypto
 * streams, flush() packs them for the server, and receive() feeds the answers back. Each test then
 * queues something, calls one packing method and has the server decrypt and describe the result.
 */
#include "Link.h"

using namespace engine::quic;
using testing::ElementsAre;

namespace {

constexpr ByteCount maxPacketSize = 1280;

/// A packer with all that it takes from, after a handshake that left nothing to be sent.
class PackerTest : public testing::Test {
protected:
    PackerTest() {
        EXPECT_TRUE(setup->StartHandshake());
        handleEvents();
        flush();
        for (Bytes& datagram : server.answers()) receive(datagram);
        flush();
    }
    void handleEvents() {
        for (Event event = setup->NextEvent(); event.Kind != EventNoEvent; event = setup->NextEvent()) {
            if (event.Data.empty()) continue;
            const bool isInitial = event.Kind == EventWriteInitialData;
            // Data that is not for the Initial level goes to the handshake stream, so no other
            // kind of event with data may turn up here.
            EXPECT_TRUE((isInitial ? streams.initialStream : streams.handshakeStream).Write(event.Data));
        }
    }
    void receive(Bytes& datagram) {
        auto packet = PacketUnpacker(*setup, 0).UnpackLongHeader(ParsePacket(datagram)->header, datagram);
        ASSERT_TRUE(packet) << packet.error().text();
        // Ends at the first error or when no frame is left. Only crypto data matters for the
        // handshake; other frames are parsed and passed over.
        for (ByteView rest = packet->Payload;;) {
            auto frame = FrameParser().Parse(rest, packet->EncryptionLevel);
            if (!frame || !*frame) break;
            if (auto* crypto = std::get_if<CryptoFrame>(&**frame)) {
                EXPECT_TRUE(setup->HandleMessage(crypto->Data, packet->EncryptionLevel, now));
            }
        }
        handleEvents();
    }
    void flush() {
        while (auto packed = packer.PackCoalescedPacket(false, maxPacketSize, now).value())
            server.receive(packed->Data);
    }
    /// A packet of the server has come that is to be acknowledged with the next one.
    void oweAck() {
        // Two packets, as a single one may wait for the acknowledgement delay. `next` goes on
        // counting, so another call brings no duplicates.
        for (int i = 0; i < 2; ++i)
            EXPECT_TRUE(received.ReceivedPacket(next++, ECN::NotECT, EncryptionLevel::OneRTT, now, true));
    }
    /// What the server reads in a datagram; "" for none.
    std::string read(const PacketPacker::Packed& packed) {
        // Tells three results apart: an error gives its text, no packet gives "", and otherwise
        // the first packet of the datagram is described.
        if (!packed) return packed.error().text();
        return *packed ? describe(server.receive((*packed)->Data).at(0)) : "";
    }

    const Time now = Time(1h);
    // Members are built in the order of declaration: rtt, flow and server come before what is made
    // from them, and the packer is last.
    ScriptedServer server;
    PacketNumber next = 0;
    RTTStats rtt;
    ConnectionStats stats;
    ConnectionFlowController flow{100'000, 100'000, {}, rtt, Logger()};
    Framer framer{flow};
    CryptoStreamManager streams{Perspective::Client};
    RetransmissionQueue lost;
    ConnIDManager ids{server.connID, std::make_shared<ConnIDRegistry>(), [](Frame) {}};
    DatagramQueue datagrams;
    ReceivedPacketHandler received{Logger()};
    SentPacketHandler sent{{.InitialMaxDatagramSize = maxPacketSize}, rtt, stats, [](PacketNumber) {}, Logger()};
    std::unique_ptr<CryptoSetup> setup = *CryptoSetup::NewCryptoSetupClient(
        {.destConnID = server.connID, .ourParams = {}}, clientTlsSettings(), nullptr, rtt, Logger());
    PacketPacker packer{{.srcConnID = {},
                         .connIDManager = ids,
                         .cryptoSetup = *setup,
                         .cryptoStreams = streams,
                         .sentPacketHandler = sent,
                         .receivedPacketHandler = received,
                         .retransmissionQueue = lost,
                         .framer = framer,
                         .datagramQueue = datagrams}};
};

} // namespace

TEST_F(PackerTest, APathIsProbedUnderItsOwnID) {
    // The server has to know the new ID before it reads the probe, as a short header does not tell
    // how long its ID is.
    server.connID = ConnectionID(Bytes{1, 2, 3});
    auto packed = packer.PackPathProbePacket(server.connID, {{PathChallengeFrame{{1, 2}}}});
    EXPECT_EQ(read(packed), "1-RTT: PathChallengeFrame");
    // A path probe is padded to 1200 bytes, not to maxPacketSize.
    EXPECT_EQ((*packed)->Data.size(), 1200u);
    EXPECT_TRUE((*packed)->Packets[0].IsPathProbePacket);
}

TEST_F(PackerTest, AProbeAlwaysAsksForAnAnswer) {
    constexpr auto level = EncryptionLevel::OneRTT;
    EXPECT_EQ(read(packer.PackPTOProbePacket(level, maxPacketSize, false, now)), "");
    EXPECT_EQ(read(packer.PackPTOProbePacket(level, maxPacketSize, true, now)), "1-RTT: PingFrame");
    oweAck();
    // An acknowledgement alone would not make the peer answer, so the PING is added although the
    // packet is not empty.
    EXPECT_EQ(read(packer.PackPTOProbePacket(level, maxPacketSize, true, now)), "1-RTT: AckFrame, PingFrame");
}

TEST_F(PackerTest, ADatagramThatNeverFitsIsDropped) {
    // With a header and the tag around them, 1280 bytes of data cannot fit into a packet of 1280.
    ASSERT_TRUE(datagrams.Add({true, Bytes(maxPacketSize)}));
    oweAck();
    EXPECT_EQ(read(packer.AppendPacket(maxPacketSize, now)), "1-RTT: AckFrame");
    EXPECT_TRUE(datagrams.Peek()) << "without the ACK there is more room";
    // Nothing else takes up room now and it still does not fit, so it is dropped; otherwise it
    // would block the queue for good.
    EXPECT_EQ(read(packer.AppendPacket(maxPacketSize, now)), "");
    EXPECT_FALSE(datagrams.Peek());
}
