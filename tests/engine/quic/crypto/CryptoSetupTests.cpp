/*
 * Runs the TLS handshakes of a client and a server against each other in memory, with no packets
 * between them. Handshake owns both ends and moves each message from one setup's event queue into
 * the other's HandleMessage, at the level it was written for. End keeps the kinds of events and
 * the peer's transport parameters for later checks. Settings take effect in create(), so a test
 * changes them before that. With the handshake done, the tests seal with one side's keys and open
 * with the other's, or look at which keys are not there yet or dropped.
 */
#include "engine/quic/crypto/CryptoSetup.h"

#include "engine/quic/support/ServerSsl.h"

#include <gmock/gmock.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

constexpr Time now(1h);

// One side, with what its event queue has given so far. The kinds pile up over all calls of
// messages(), so a test can compare the whole history at the end.
struct End {
    std::unique_ptr<CryptoSetup> setup;
    std::vector<EventKind> events;
    // Empty until the other side's parameters have arrived, so it may be dereferenced only after a
    // run that succeeded.
    std::optional<TransportParameters> peer;

    /// Takes the events and returns the messages in them, with their levels.
    std::vector<std::pair<EncryptionLevel, Bytes>> messages() {
        std::vector<std::pair<EncryptionLevel, Bytes>> found;
        // Draining goes on until EventNoEvent. Events without a message for the other side, such
        // as new read keys, leave only their kind behind.
        for (Event event = setup->NextEvent(); event.Kind != EventNoEvent; event = setup->NextEvent()) {
            events.push_back(event.Kind);
            if (event.Kind == EventReceivedTransportParameters) peer = event.TransportParameters;
            if (event.Kind == EventWriteInitialData) found.emplace_back(EncryptionLevel::Initial, event.Data);
            if (event.Kind == EventWriteHandshakeData) found.emplace_back(EncryptionLevel::Handshake, event.Data);
        }
        return found;
    }
};

/// Both ends of a connection, without packets.
struct Handshake {
    platform::http::TlsSettings clientTls = clientTlsSettings();
    std::shared_ptr<SSL_CTX> serverTls = newServerContext(TLS_server_method());
    std::shared_ptr<SessionCache> sessions;
    // Each side sets another field, so own and peer parameters cannot be mixed up unnoticed.
    TransportParameters clientParams{.MaxBidiStreamNum = 7}, serverParams{.InitialMaxData = 1000};
    bool allow0RTT = false, serverAllows0RTT = false;
    RTTStats rtt;
    End client, server;

    // Both sides get the same connection ID, because the Initial keys are derived from it; with
    // different ones neither could open the other's first packets.
    void create() {
        const ConnectionID id(Bytes{1, 2, 3, 4, 5, 6, 7, 8});
        client.setup = *CryptoSetup::NewCryptoSetupClient(
            {.destConnID = id, .ourParams = clientParams, .allow0RTT = allow0RTT}, clientTls, sessions, rtt, Logger());
        server.setup = *CryptoSetup::NewCryptoSetupServer(
            {.destConnID = id, .ourParams = serverParams, .allow0RTT = serverAllows0RTT}, *serverTls, rtt, Logger());
    }

    /// Carries messages, in pieces, until one side fails or both have nothing more to say.
    Result<> run(std::size_t pieceSize = 1'000'000) {
        if (!client.setup) create();
        // A second start must succeed too: the early data test has started its client before it
        // comes here.
        for (End* end : {&client, &server})
            if (auto started = end->setup->StartHandshake(); !started) return started;
        // A round in which neither side has a message ends the loop. The server's queue is drained
        // after the client's messages were delivered, so its answers go back within the same
        // round.
        for (bool more = true; more;) {
            more = false;
            for (auto [from, to] : {std::pair{&client, &server}, {&server, &client}})
                for (const auto& [level, data] : from->messages()) {
                    more = true;
                    // With pieces of 1'000, a message of 2'500 bytes goes as 1'000, 1'000 and 500;
                    // the minimum keeps the last piece inside the data.
                    for (std::size_t at = 0; at < data.size(); at += pieceSize) {
                        const ByteView piece = ByteView(data).subspan(at, std::min(pieceSize, data.size() - at));
                        if (auto taken = to->setup->HandleMessage(piece, level, now); !taken) return taken;
                    }
                }
        }
        return {};
    }
};

// Seals one byte in place, with room for the tag behind it, and tells whether the other side's key
// accepts it. Packet number and associated data must be the same in both calls.
bool opens(LongHeaderSealer* sealer, LongHeaderOpener* opener) {
    Bytes packet(1 + aeadOverhead, 7);
    sealer->Seal(packet, 1, {});
    return bool(opener->Open(packet, 1, {}));
}
// The opener of short headers also needs the time and the key phase, which is Zero as long as no
// key update has happened.
bool opens(ShortHeaderSealer* sealer, ShortHeaderOpener* opener) {
    Bytes packet(1 + aeadOverhead, 7);
    sealer->Seal(packet, 1, {});
    return bool(opener->Open(packet, now, 1, KeyPhaseBit::Zero, {}));
}

// Holds one session whatever the key, so the next client is offered the one stored last. Get
// returns a copy and leaves the session in place.
struct Cache : SessionCache {
    std::optional<StoredSession> stored;
    std::optional<StoredSession> Get(const std::string&) override { return stored; }
    void Put(const std::string&, StoredSession session) override { stored = std::move(session); }
};

} // namespace

TEST(CryptoSetupTest, HandshakeGivesBothSidesTheSameKeys) {
    // Whole messages, pieces of 1'000 bytes and single bytes must all lead to the same events, so
    // an incomplete message may not raise any of its own.
    for (std::size_t pieceSize : {1'000'000, 1'000, 1}) {
        Handshake handshake;
        handshake.create();
        CryptoSetup &client = *handshake.client.setup, &server = *handshake.server.setup;
        for (CryptoSetup* setup : {&client, &server}) {
            // Keys that do not exist yet give another error than keys already dropped, which the
            // end of this test checks.
            EXPECT_TRUE(setup->GetHandshakeSealer().error().is(ErrKeysNotYetAvailable));
            EXPECT_TRUE(setup->Get1RTTOpener(now).error().is(ErrKeysNotYetAvailable));
        }
        auto done = handshake.run(pieceSize);
        ASSERT_TRUE(done) << done.error().text();
        // The order is part of the check. The server's transport parameters come encrypted, so the
        // client needs its first read keys before it can report them, and it completes only after
        // its own handshake message is written.
        EXPECT_THAT(handshake.client.events,
                    testing::ElementsAre(EventWriteInitialData, EventReceivedReadKeys, EventReceivedTransportParameters,
                                         EventWriteHandshakeData, EventReceivedReadKeys, EventHandshakeComplete));
        EXPECT_EQ(handshake.server.events.back(), EventHandshakeComplete);
        EXPECT_EQ(handshake.server.peer->MaxBidiStreamNum, 7);
        EXPECT_EQ(handshake.client.peer->InitialMaxData, 1000);
        EXPECT_EQ(client.ConnectionState().TLS.applicationProtocol, "h3");
        EXPECT_EQ(server.ConnectionState().TLS.serverName, testHostname);
        EXPECT_EQ(client.ConnectionState().TLS.peerCertificates.size(), 4u) << "two for TLS, two for signed responses";

        for (auto [from, to] : {std::pair{&client, &server}, {&server, &client}}) {
            EXPECT_TRUE(opens(*from->GetInitialSealer(), *to->GetInitialOpener()));
            EXPECT_TRUE(opens(*from->GetHandshakeSealer(), *to->GetHandshakeOpener()));
            EXPECT_TRUE(opens(*from->Get1RTTSealer(), *to->Get1RTTOpener(now)));
        }
        // Initial keys go by an explicit call and handshake keys with the confirmation. Close must
        // leave the 1-RTT sealer, since the packet that tells the peer of the closing is sealed
        // with it.
        client.DiscardInitialKeys();
        client.SetHandshakeConfirmed();
        client.Close();
        EXPECT_TRUE(client.GetInitialOpener().error().is(ErrKeysDropped));
        EXPECT_TRUE(client.GetHandshakeSealer().error().is(ErrKeysDropped));
        EXPECT_TRUE(client.Get1RTTSealer()) << "for the last word";
    }
}

TEST(CryptoSetupTest, EachWayToFailHasItsCode) {
    // A CRYPTO_ERROR is 0x100 plus the TLS alert: 0x12a is alert 42, bad certificate, 0x128 is
    // alert 40, handshake failure, and 0x178 is alert 120, no application protocol.
    struct {
        const char* what;
        std::function<void(Handshake&)> spoil;
        const char* error;
    } cases[] = {
        {"another host", [](auto& h) { h.clientTls.serverName = "other.tellun.example"; },
         "CRYPTO_ERROR 0x12a (local): bad certificate: hostname mismatch"},
        {"no common group", [](auto& h) { h.serverTls = newServerContext(TLS_server_method(), {.groups = "P-256"}); },
         "CRYPTO_ERROR 0x128 (local): handshake failure"},
        {"no application protocol",
         [](auto& h) { h.serverTls = newServerContext(TLS_server_method(), {.applicationProtocol = ""}); },
         "CRYPTO_ERROR 0x178 (local): no application protocol"},
        {"bad transport parameters", [](auto& h) { h.serverParams.MaxUDPPayloadSize = 5; },
         "TRANSPORT_PARAMETER_ERROR (local): invalid value for max_udp_payload_size: 5 (minimum 1200)"},
    };
    for (auto& [what, spoil, error] : cases) {
        Handshake handshake;
        // Must come before run(), which builds the setups from the settings and then returns the
        // error of whichever side fails first.
        spoil(handshake);
        auto result = handshake.run();
        ASSERT_FALSE(result) << what;
        EXPECT_EQ(result.error().text(), error) << what;
    }
}

TEST(CryptoSetupTest, RefusesMessagesAtTheWrongLevel) {
    Handshake handshake;
    handshake.create();
    CryptoSetup &client = *handshake.client.setup, &server = *handshake.server.setup;
    ASSERT_TRUE(client.StartHandshake());
    // Relies on the client's first event being its Initial message, as the first test of the
    // handshake shows.
    ASSERT_TRUE(server.HandleMessage(client.NextEvent().Data, EncryptionLevel::Initial, now));
    const auto messages = handshake.server.messages();
    ASSERT_GT(messages.size(), 1u);
    ASSERT_TRUE(client.HandleMessage(messages[0].second, EncryptionLevel::Initial, now));
    // The server's second message belongs to the Handshake level. Given as Initial data it must be
    // refused, although the first one was just accepted there.
    auto result = client.HandleMessage(messages[1].second, EncryptionLevel::Initial, now);
    ASSERT_FALSE(result);
    // Alert 10 is TLS's unexpected_message.
    EXPECT_EQ(result.error().as<TransportError>()->ErrorCode, cryptoError(10));
}

TEST(TlsEngineTest, LevelsCountDifferentlyThere) {
    using enum EncryptionLevel;
    std::uint32_t tlsLevel = 0;
    for (EncryptionLevel level : {Initial, ZeroRTT, Handshake, OneRTT}) {
        EXPECT_EQ(ToTLSEncryptionLevel(level), tlsLevel);
        // The increment belongs to the second check, so both directions see the same number. After
        // the loop it is 4, one past the last level, which must throw.
        EXPECT_EQ(FromTLSEncryptionLevel(tlsLevel++), level);
    }
    EXPECT_THROW(FromTLSEncryptionLevel(tlsLevel), InternalFault);
}

TEST(CryptoSetupTest, AServerTakesEarlyDataWithinItsOldLimitsOnly) {
    // Each change touches only the second connection, after the client has remembered the first
    // one's limits. With 1000 remembered, 2000 is accepted but 999 is not, as the client may
    // already have sent more than the server now allows.
    struct {
        const char* what;
        std::function<void(Handshake&)> change;
        bool accepted;
    } cases[] = {
        {"as before", [](auto&) {}, true},
        {"higher limits", [](auto& h) { h.serverParams.InitialMaxData = 2000; }, true},
        {"a lower limit", [](auto& h) { h.serverParams.InitialMaxData = 999; }, false},
        {"another number of connection IDs", [](auto& h) { h.serverParams.ActiveConnectionIDLimit = 8; }, false},
        {"not any more", [](auto& h) { h.serverAllows0RTT = false; }, false},
    };
    for (auto& [what, change, accepted] : cases) {
        SCOPED_TRACE(what);
        auto cache = std::make_shared<Cache>();
        Handshake first, second;
        for (Handshake* handshake : {&first, &second}) {
            handshake->sessions = cache;
            // One context for both servers, so that the second can read the ticket the first one
            // issued.
            handshake->serverTls = first.serverTls;
            handshake->allow0RTT = handshake->serverAllows0RTT = true;
        }
        ASSERT_TRUE(first.run());
        EXPECT_FALSE(first.client.setup->ConnectionState().Used0RTT);
        // The server makes a ticket only when asked. It is handed over directly, since messages()
        // collects Initial and Handshake data only; the client then puts the session into the
        // cache.
        auto ticket = first.server.setup->GetSessionTicket();
        ASSERT_TRUE(ticket) << ticket.error().text();
        ASSERT_TRUE(first.client.setup->HandleMessage(*ticket, EncryptionLevel::OneRTT, now));
        ASSERT_TRUE(cache->stored);

        change(second);
        second.create();
        CryptoSetup &client = *second.client.setup, &server = *second.server.setup;
        // Started ahead of run(), because the 0-RTT sealer must be there before the server has
        // answered anything.
        ASSERT_TRUE(client.StartHandshake());
        EXPECT_EQ(client.Get0RTTSealer().has_value(), true);
        Bytes early(1 + aeadOverhead, 7);
        (*client.Get0RTTSealer())->Seal(early, 1, {});
        auto done = second.run();
        ASSERT_TRUE(done) << done.error().text();
        EXPECT_TRUE(second.server.events.back() == EventHandshakeComplete);
        EXPECT_EQ(client.ConnectionState().Used0RTT, accepted);
        // A resumed handshake carries no certificates, so the client has to report those of the
        // first connection.
        EXPECT_EQ(client.ConnectionState().TLS.peerCertificates,
                  first.client.setup->ConnectionState().TLS.peerCertificates);
        EXPECT_EQ(server.ConnectionState().Used0RTT, accepted);
        // The client hears of dropped 0-RTT keys by an event only when its early data was refused,
        // but its sealer is gone either way.
        EXPECT_EQ(testing::Value(second.client.events, testing::Contains(EventDiscard0RTTKeys)), !accepted);
        EXPECT_TRUE(client.Get0RTTSealer().error().is(ErrKeysDropped));
        if (!accepted) continue;
        EXPECT_TRUE((*server.Get0RTTOpener())->Open(early, 1, {}));
        // Dropping the Initial keys must not take the 0-RTT opener along.
        server.DiscardInitialKeys();
        // The handshake ended at `now`, and the server keeps its 0-RTT keys for 600 ms from then.
        // Get0RTTOpener takes no time, so it is the call for the 1-RTT opener that lets them
        // expire: at 600 ms they are still there, at 601 ms they are gone.
        ASSERT_TRUE(server.Get1RTTOpener(now + 600ms));
        EXPECT_TRUE(server.Get0RTTOpener()) << "early packets may be late";
        ASSERT_TRUE(server.Get1RTTOpener(now + 601ms));
        EXPECT_TRUE(server.Get0RTTOpener().error().is(ErrKeysDropped));
    }
}
