/*
 * Drives a real client connection against a scripted server through the handshake, with lost,
 * reordered, forged and missing packets, Retry, version negotiation and wrong transport
 * parameters. A test adjusts its Link before dial(), which hands config and version to the
 * connection. After that, flush() or exchange() carries the client's datagrams out, toClient()
 * brings the server's in, and time passes only where link.now is moved. How a connection ended is
 * read from error(), and finish() shows whether a last datagram tells the server.
 */
#include "Unprotected.h"

using namespace engine::quic;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::vector<std::string> describe(const std::vector<ScriptedServer::ReceivedPacket>& packets) {
    std::vector<std::string> texts;
    // The qualified name picks the version for a single packet from Link.h; this one only maps it
    // over a list.
    for (const auto& packet : packets) texts.push_back(engine::quic::describe(packet));
    return texts;
}

} // namespace

TEST(HandshakeTest, GoesThroughAllLevels) {
    Link link;
    link.dial();
    EXPECT_THAT(describe(link.exchange()),
                ElementsAre("Initial: CryptoFrame, CryptoFrame", "Initial: CryptoFrame, CryptoFrame"));
    for (const Bytes& datagram : link.lastSent) EXPECT_EQ(datagram.size(), 1280u);
    link.now += 10ms;
    link.toClient(link.server.answers());
    EXPECT_TRUE(link.client->HandshakeComplete());
    EXPECT_EQ(link.client->TLS().applicationProtocol, "h3");
    // The Initial acknowledgement and the client's Handshake data share one datagram, so there are
    // two packets here but one entry in lastSent.
    EXPECT_THAT(describe(link.exchange()), ElementsAre("Initial: AckFrame", "Handshake: AckFrame, CryptoFrame"));
    ASSERT_EQ(link.lastSent.size(), 1u);
    EXPECT_EQ(link.lastSent[0].size(), 1280u) << "full, as it has an Initial packet";

    link.toClient(link.server.packet(EncryptionLevel::OneRTT, {HandshakeDoneFrame{}}));
    // A repeated HANDSHAKE_DONE must do no harm, and one acknowledgement answers both packets.
    link.toClient(link.server.packet(EncryptionLevel::OneRTT, {HandshakeDoneFrame{}}));
    EXPECT_THAT(describe(link.exchange()), ElementsAre("1-RTT: AckFrame"));
    EXPECT_EQ(link.error(), "");
}

TEST(HandshakeTest, EitherHalfOfTheClientHelloMayBeLost) {
    for (std::size_t lost : {0, 1}) {
        Link link;
        link.dial();
        auto hello = link.flush();
        ASSERT_EQ(hello.size(), 2u);
        // Delivers the half that is not lost: for lost = 0 the server reads only hello[1].
        link.server.receive(hello[1 - lost]);
        link.now += 10ms;
        // The server acknowledges just the half it has. The client must find out by its own timer
        // that the other is missing and send it again.
        link.toClient(link.server.packet(EncryptionLevel::Initial, {link.server.ack(EncryptionLevel::Initial)}));
        // Each round fires the next timer, delivers what the client sends and returns the answers.
        // Three rounds are the bound, so a client that never repeats the lost half fails instead
        // of looping.
        for (int i = 0; i < 3 && !link.client->HandshakeComplete(); ++i) {
            link.sleepUntilDeadline();
            link.exchange();
            link.toClient(link.server.answers());
        }
        EXPECT_TRUE(link.client->HandshakeComplete()) << lost;
        EXPECT_LT(link.now - Time(1h), 500ms);
    }
}

TEST(HandshakeTest, PacketsMayComeBeforeTheirKeys) {
    Link link;
    link.dial();
    link.exchange();
    auto answers = link.server.answers();
    // Reversed, the packets of higher levels come before the Initial ones whose contents yield
    // their keys, so the client has to keep them until then.
    std::reverse(answers.begin(), answers.end());
    link.toClient(answers);
    EXPECT_TRUE(link.client->HandshakeComplete());
}

TEST(HandshakeTest, GivesUpOnASilentServer) {
    Link silent;
    silent.config.HandshakeIdleTimeout = 1s;
    silent.dial();
    silent.flush();
    while (!silent.client->Error()) {
        silent.sleepUntilDeadline();
        silent.flush();
    }
    EXPECT_TRUE(silent.client->Error()->is(IdleTimeoutError));
    // Sending again does not put off the idle timeout: it runs out one second after dialling, and
    // sleepUntilDeadline() lands exactly on it.
    EXPECT_EQ(silent.now, Time(1h + 1s));
    EXPECT_FALSE(silent.client->finish()) << "nothing is sent";

    // A server that answers and never gets on.
    Link slow;
    slow.config.HandshakeIdleTimeout = 1s;
    slow.dial();
    slow.exchange();
    while (!slow.client->Error()) {
        slow.now += 100ms;
        // A PING every 100ms keeps the idle timeout of 1s from running out, so only the limit for
        // the whole handshake can end this. It is twice the idle timeout: the 20th round reaches
        // 2s.
        slow.toClient(slow.server.packet(EncryptionLevel::Initial, {PingFrame{}}));
        slow.client->onTimer(slow.now);
        slow.exchange();
    }
    EXPECT_TRUE(slow.client->Error()->is(HandshakeTimeoutError));
    EXPECT_EQ(slow.now, Time(1h + 2s));
}

TEST(HandshakeTest, ChecksTheServersConnectionIDs) {
    const ConnectionID other(Bytes{9, 9});
    struct {
        std::function<void(TransportParameters&)> adjust;
        const char* error;
    } cases[] = {
        {[&](auto& p) { p.InitialSourceConnectionID = other; },
         "expected initial_source_connection_id to equal aabbccdd, is 0909"},
        {[&](auto& p) { p.OriginalDestinationConnectionID = other; },
         "expected original_destination_connection_id to equal"},
        {[&](auto& p) { p.RetrySourceConnectionID = other; },
         "received retry_source_connection_id, although no Retry was performed"},
    };
    // Each case spoils one parameter just before the server sends it; the others keep their right
    // values, so the error names the spoiled one.
    for (auto& [adjust, error] : cases) {
        Link link;
        link.server.adjustParameters = adjust;
        link.dial();
        link.exchange();
        link.toClient(link.server.answers());
        EXPECT_THAT(link.error(), HasSubstr("TRANSPORT_PARAMETER_ERROR (local): " + std::string(error)));
        EXPECT_TRUE(link.client->finish()) << "the server is told";
    }
}

TEST(RetryTest, IsFollowedOnce) {
    Link link;
    link.dial();
    link.exchange();
    const ConnectionID retrySource(Bytes{1, 2, 3, 4, 5, 6, 7, 8});
    Bytes forged = retry(link.server, retrySource, "token");
    // A Retry ends with its integrity tag, so one flipped bit there makes the client ignore the
    // packet.
    forged.back() ^= 1;
    link.toClient(forged);
    EXPECT_THAT(link.flush(), ElementsAre());
    // A Retry must bring a new connection ID; one that repeats the client's first choice is
    // ignored, too.
    link.toClient(retry(link.server, link.server.originalDestConnID(), "same ID"));
    EXPECT_THAT(link.flush(), ElementsAre());

    link.toClient(retry(link.server, retrySource, "token"));
    link.toClient(retry(link.server, ConnectionID(Bytes{9}), "second")); // one for each half of the ClientHello
    const ConnectionID original = link.server.originalDestConnID();
    // After a Retry the client derives new Initial keys from the ID in it, so a fresh server takes
    // over. It must name the first ID and the Retry's ID in its parameters, or the client would
    // refuse them as in ChecksTheServersConnectionIDs.
    ScriptedServer server;
    server.adjustParameters = [&](TransportParameters& p) {
        p.OriginalDestinationConnectionID = original;
        p.RetrySourceConnectionID = retrySource;
    };
    for (const Bytes& datagram : link.flush()) server.receive(datagram);
    const auto& packets = server.received;
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(platform::textOf(packets[0].token), "token");
    // Numbers 0 and 1 went to the two halves of the first ClientHello. The second Retry left no
    // trace: token and ID are those of the first.
    EXPECT_EQ(packets[0].number, 2) << "numbers go on";
    EXPECT_EQ(server.originalDestConnID(), retrySource);
    link.toClient(server.answers());
    EXPECT_TRUE(link.client->HandshakeComplete()) << link.error();
}

TEST(VersionNegotiationTest, CountsOnlyFromWhoSawOurPacket) {
    const Version future = Version(0x0a0a0a0a);
    struct {
        const char* what;
        std::vector<Version> offered;
        std::string error;
        // An empty error means that the packet is ignored. The flags describe the usual case, and
        // the last three rows each change one of them.
        bool rightIDs = true, alreadyNegotiated = false, afterFirstPacket = false;
    } cases[] = {
        {"lists our version", {future, Version::V1}, ""},
        {"version 2", {future, Version::V2}, "closing connection in order to recreate it"},
        {"nothing in common",
         {future},
         "no compatible QUIC version found (we support [v1 v2], server offered [0xa0a0a0a])"},
        {"forged", {future}, "", false},
        {"second one", {future}, "", true, true},
        {"late", {future}, "", true, false, true},
    };
    for (auto& test : cases) {
        Link link;
        link.versionNegotiated = test.alreadyNegotiated;
        link.dial();
        link.exchange();
        // Once a packet of the server has been read, the version is settled and a Version
        // Negotiation packet comes too late.
        if (test.afterFirstPacket) link.toClient(link.server.packet(EncryptionLevel::Initial, {PingFrame{}}));
        // The packet has to carry the destination ID that the client chose at random, which shows
        // that its sender saw the ClientHello.
        const ConnectionID ours = test.rightIDs ? link.server.originalDestConnID() : ConnectionID(Bytes(8, 1));
        link.toClient(versionNegotiation({}, ours, test.offered));
        EXPECT_EQ(link.error(), test.error) << test.what;
        if (!link.client->Error()) continue;
        if (auto* next = link.client->Error()->as<CloseForRecreating>()) {
            EXPECT_EQ(next->nextVersion, Version::V2);
            // The next connection goes on with number 2, as this one used 0 and 1 for its
            // ClientHello.
            EXPECT_EQ(next->nextPacketNumber, 2);
        }
        EXPECT_FALSE(link.client->finish()) << "nothing is sent";
    }
}

TEST(HandshakeTest, SpeaksVersion2) {
    Link link;
    link.version = link.server.version = Version::V2;
    link.versionNegotiated = true;
    link.dial();
    link.exchange();
    link.toClient(link.server.answers());
    EXPECT_TRUE(link.client->HandshakeComplete()) << link.error();
    EXPECT_EQ(link.client->Version(), Version::V2);
}
