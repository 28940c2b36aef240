/*
 * Checks what a connection tells about itself, in trace events and in debug lines. Keeper is both
 * the trace and its recorder and turns each transport event into a short line; TracedLink installs
 * it before the connection is created. Tests feed packets to the client and compare the lines that
 * take() returns, which also clears them, so each check sees only the events since the last one.
 */
#include "Unprotected.h"

using namespace engine::quic;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// Keeps a line for each event of the connection.
struct Keeper final : Trace, Recorder, std::enable_shared_from_this<Keeper> {
    std::vector<std::string> lines;
    std::vector<std::uint32_t> sentIDs, receivedIDs; // of the datagrams, one for each packet

    std::vector<std::string> take() { return std::exchange(lines, {}); }

    bool SupportsSchemas(std::string_view) const override { return true; }
    // Works only while a shared_ptr owns the Keeper, as in TracedLink.
    std::shared_ptr<Recorder> AddProducer() override { return shared_from_this(); }
    void RecordEvent(const TraceEvent& event) override {
        if (!event.Name().starts_with("transport:")) return;
        // Cuts off "transport:", which has 10 characters; events without a case below keep just
        // their name.
        std::string line(event.Name().substr(10));
        if (auto* sent = event.as<trace::PacketSent>()) {
            line = fmt::format("sent {}", sent->Header.PacketType);
            sentIDs.push_back(sent->DatagramID);
        } else if (auto* received = event.as<trace::PacketReceived>()) {
            line = fmt::format("received {}", received->Header.PacketType);
            for (const auto& frame : received->Frames)
                if (auto* stream = std::get_if<trace::StreamFrame>(&frame))
                    line += fmt::format(", {} bytes of stream {}", stream->Length, stream->StreamID);
            receivedIDs.push_back(received->DatagramID);
        } else if (auto* dropped = event.as<trace::PacketDropped>()) {
            line = fmt::format("dropped {}: {}", dropped->Header.PacketType, dropped->Trigger);
        }
        lines.push_back(line);
    }
    void Close() override { lines.push_back("end"); }
};

struct TracedLink : Link {
    const std::shared_ptr<Keeper> keeper = std::make_shared<Keeper>();
    TracedLink() {
        // The tracer refers to this link, so the link must not be moved or copied once it is
        // built.
        config.Tracer = [this](const ConnectionID&) { return keeper; };
    }
};

Bytes joined(Bytes first, const Bytes& second) {
    append(first, second);
    return first;
}

} // namespace

TEST(TraceTest, TellsTheConnectionsLife) {
    TracedLink link;
    link.dial();
    link.exchange();
    EXPECT_THAT(link.keeper->take(), ElementsAre("parameters_set", "sent initial", "sent initial"));
    const auto answers = link.server.answers();
    ASSERT_GE(answers.size(), 3u);
    link.toClient(answers[0]);
    EXPECT_THAT(link.keeper->take(), ElementsAre("version_information", "received initial"));
    // Joins an Initial and a Handshake packet into one datagram, to see that each is told on its
    // own.
    link.toClient(joined(answers[1], answers[2]));
    EXPECT_THAT(link.keeper->take(), ElementsAre("received initial", "parameters_set", "received handshake"));
    const auto& received = link.keeper->receivedIDs;
    // The packet that came alone has an ID of its own; the two that were joined share theirs.
    EXPECT_TRUE(received.at(0) != 0 && received.at(0) != received.at(1) && received.at(1) == received.at(2));
    for (std::size_t i = 3; i < answers.size(); ++i) link.toClient(answers[i]);
    link.keeper->take();

    const Frame data = StreamFrame{.StreamID = 3, .Data = Bytes(5), .DataLenPresent = true};
    // No challenge was sent, so the PATH_RESPONSE between the two stream frames is the violation
    // that closes the connection.
    link.toClient(link.server.packet(EncryptionLevel::OneRTT, {data, PathResponseFrame{}, data}));
    ASSERT_NE(link.error(), "");
    // The client has sent nothing since its ClientHello and still has the keys of all three
    // levels, so finish() puts the close into a packet for each, in one datagram.
    link.client->finish();
    EXPECT_THAT(link.keeper->take(),
                ElementsAre("received 1RTT, 5 bytes of stream 3, 5 bytes of stream 3", "connection_closed",
                            "sent initial", "sent handshake", "sent 1RTT", "end"))
        << "the frames behind a bad one are told, too, and so is the last word";
    const auto& ids = link.keeper->sentIDs;
    // Two Initial packets in datagrams of their own, then the three packets of the close.
    ASSERT_EQ(ids.size(), 5u);
    EXPECT_TRUE(ids[0] != ids[1] && ids[2] == ids[3] && ids[3] == ids[4]) << "one for each datagram";
}

TEST(TraceTest, SaysWhyPacketsAreDropped) {
    using enum EncryptionLevel;
    TracedLink link;
    link.dial();
    link.exchange();
    // Returns all lines that a datagram causes, so a check also fails if something more than the
    // drop is told.
    auto drops = [&](const Bytes& datagram) {
        link.toClient(datagram);
        return fmt::format("{}", fmt::join(link.keeper->take(), "; "));
    };
    // Clears the lines of the dialling, which would otherwise show up in the first check.
    link.keeper->take();
    const ConnectionID original = link.server.originalDestConnID(), other(Bytes{1, 2, 3});
    // The order matters from here on: Retry and Version Negotiation packets are looked at closely
    // only until the first packet of the server is read. After that the reason is
    // unexpected_packet, as seen below.
    EXPECT_EQ(drops(retry(link.server, original, "token")), "dropped retry: unexpected_packet");
    Bytes forged = retry(link.server, other, "token");
    forged.back() ^= 1;
    EXPECT_EQ(drops(forged), "dropped retry: payload_decrypt_error");
    EXPECT_EQ(drops(versionNegotiation({}, other, {Version::V2})),
              "dropped version_negotiation: unknown_connection_id");
    EXPECT_EQ(drops(versionNegotiation({}, original, {Version::V1})),
              "dropped version_negotiation: unexpected_version");

    const Bytes initial = link.server.packet(Initial, {PingFrame{}});
    EXPECT_EQ(drops(initial), "version_information; received initial");
    EXPECT_EQ(drops(initial), "dropped initial: duplicate");
    EXPECT_EQ(drops(versionNegotiation({}, original, {Version::V2})), "dropped version_negotiation: unexpected_packet");
    // The first Initial packet settled the server's ID, so another source is refused.
    EXPECT_EQ(drops(link.server.packet(Initial, {PingFrame{}}, {.source = other})),
              "dropped initial: unknown_connection_id");
    Bytes otherVersion = initial;
    // Byte 1 begins the version field of a long header, so version 00000001 becomes 01000001. The
    // type cannot be told for an unknown version and is left empty.
    otherVersion[1] ^= 1;
    EXPECT_EQ(drops(otherVersion), "dropped : unsupported_version");
    // A version 1 header with the one-byte destination ID 07, while this client's own ID is empty.
    // The packet in front of it is still read.
    Bytes stranger = hex("c0 00000001 01 07");
    stranger.resize(100);
    EXPECT_EQ(drops(joined(link.server.packet(Initial, {PingFrame{}}), stranger)),
              "received initial; dropped : unknown_connection_id");
    // 0x40 as the first byte means a short header, and the 1-RTT keys do not exist yet.
    EXPECT_EQ(drops(Bytes(10, 0x40)), "packet_buffered") << "its keys may still come";

    link.toClient(link.server.answers());
    link.keeper->take();
    // With the keys there, 10 bytes are too few to remove the header protection. A hundred are
    // enough, and the packet fails only at decryption.
    EXPECT_EQ(drops(Bytes(10, 0x40)), "dropped 1RTT: header_parse_error");
    EXPECT_EQ(drops(Bytes(100, 0x40)), "dropped 1RTT: payload_decrypt_error");
}

TEST(TraceTest, DebugLinesNameThePackets) {
    // Has to begin before the client logs anything, as the lines are read back from stderr.
    testing::internal::CaptureStderr();
    Link link;
    link.logger = Logger(LogLevel::Debug);
    link.dial();
    link.exchange();
    link.toClient(link.server.answers());
    link.exchange();
    link.toClient(link.server.packet(EncryptionLevel::OneRTT, {HandshakeDoneFrame{}}));
    // Lines about sending keep naming the ID the client chose first, even after the server brought
    // its own; lines about reading name the client's ID, which is empty.
    const std::string id = link.server.originalDestConnID().String();
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                AllOf(HasSubstr("-> Sending packet 0 (1280 bytes) for connection " + id + ", Initial\n"),
                      HasSubstr("<- Reading packet 0 ("), HasSubstr(" bytes) for connection (empty), Handshake\n"),
                      HasSubstr("-> Sending coalesced packet (2 parts, 1280 bytes) for connection " + id + "\n"),
                      HasSubstr("\tShort Header{DestConnectionID: (empty), PacketNumber: ")));
}
