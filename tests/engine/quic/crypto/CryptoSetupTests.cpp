#include "engine/quic/crypto/CryptoSetup.h"

#include "engine/quic/support/ServerSsl.h"

#include <gmock/gmock.h>

using namespace engine::quic;

namespace {

/// A server without packets: its messages and secrets, in order.
class Server : TlsEngine::Handler {
public:
    explicit Server(const ServerSslOptions& options = {}, Bytes transportParameters = parameters())
        : tls(newServerSsl(options), std::move(transportParameters), *this) {}

    static Bytes parameters() { return *TransportParameters{}.Marshal(Perspective::Server); }

    struct Message {
        EncryptionLevel level;
        Bytes bytes;
    };
    std::vector<Message> messages;
    std::map<EncryptionLevel, Bytes> readSecrets, writeSecrets;
    const CipherSuite* suite = nullptr;
    std::optional<TransportParameters> clientParameters;
    TlsEngine tls;

private:
    Result<> readSecret(EncryptionLevel level, const CipherSuite& used, ByteView secret) override {
        suite = &used;
        readSecrets[level].assign(secret.begin(), secret.end());
        return {};
    }
    Result<> writeSecret(EncryptionLevel level, const CipherSuite&, ByteView secret) override {
        writeSecrets[level].assign(secret.begin(), secret.end());
        writeLevel = level;
        return {};
    }
    Result<> writeMessage(ByteView bytes) override {
        messages.push_back({writeLevel, Bytes(bytes.begin(), bytes.end())});
        return {};
    }
    Result<> peerTransportParameters(ByteView bytes) override {
        clientParameters = *TransportParameters::Unmarshal(bytes, Perspective::Client);
        return {};
    }
    Result<> handshakeDone() override { return {}; }

    EncryptionLevel writeLevel = EncryptionLevel::Initial;
};

struct Handshake {
    RTTStats rtt;
    std::unique_ptr<CryptoSetup> client;
    std::vector<EventKind> events;

    explicit Handshake(platform::http::TlsSettings tls = clientTlsSettings()) {
        client = *CryptoSetup::NewCryptoSetupClient({.destConnID = ConnectionID(Bytes{1, 2, 3, 4, 5, 6, 7, 8}),
                                                     .ourParams = {.MaxBidiStreamNum = 7},
                                                     .tls = tls},
                                                    rtt, Logger());
    }

    /// Hands the client's messages to the server and the server's, in pieces, to the client, until one of them
    /// fails or has nothing more to say.
    Result<> run(Server& server, std::size_t pieceSize = 1'000'000) {
        if (auto started = client->StartHandshake(); !started) return started;
        for (bool more = true; more;) {
            more = false;
            for (Event event = client->NextEvent(); event.Kind != EventKind::NoEvent; event = client->NextEvent()) {
                events.push_back(event.Kind);
                auto level =
                    event.Kind == EventKind::WriteInitialData ? EncryptionLevel::Initial : EncryptionLevel::Handshake;
                if (!event.Data.empty())
                    if (auto taken = server.tls.HandleMessage(event.Data, level); !taken) return taken;
            }
            for (auto& [level, bytes] : std::exchange(server.messages, {})) {
                more = true;
                for (std::size_t at = 0; at < bytes.size(); at += pieceSize) {
                    ByteView piece = ByteView(bytes).subspan(at, std::min(pieceSize, bytes.size() - at));
                    if (auto taken = client->HandleMessage(piece, level); !taken) return taken;
                }
            }
        }
        return {};
    }
};

/// Does the other side's opener take what `sealer` seals?
template <class Opener>
bool opens(Sealer& sealer, Opener open) {
    Bytes packet(1 + aeadOverhead, 7);
    sealer.Seal(packet, 1, {});
    return open(packet);
}

} // namespace

TEST(CryptoSetupTest, HandshakeGivesBothSidesTheSameKeys) {
    for (std::size_t pieceSize : {1'000'000, 1'000, 1}) {
        Server server;
        Handshake handshake;
        CryptoSetup& client = *handshake.client;
        EXPECT_TRUE(client.GetHandshakeSealer().error().is(ErrKeysNotYetAvailable));
        EXPECT_TRUE(client.Get1RTTOpener().error().is(ErrKeysNotYetAvailable));
        auto done = handshake.run(server, pieceSize);
        ASSERT_TRUE(done) << done.error().text();
        using enum EventKind;
        EXPECT_THAT(handshake.events,
                    testing::ElementsAre(WriteInitialData, ReceivedReadKeys, ReceivedTransportParameters,
                                         WriteHandshakeData, ReceivedReadKeys, HandshakeComplete));
        EXPECT_EQ(server.clientParameters->MaxBidiStreamNum, 7);
        EXPECT_EQ(client.TlsState().applicationProtocol, "h3");
        EXPECT_EQ(client.TlsState().peerCertificates.size(), 4u) << "two for TLS, two for signed responses";

        LongHeaderOpener handshakeOpener(*server.suite, server.readSecrets[EncryptionLevel::Handshake], Version::V1);
        EXPECT_TRUE(opens(**client.GetHandshakeSealer(),
                          [&](Bytes& packet) { return bool(handshakeOpener.Open(packet, 1, {})); }));
        RTTStats rtt;
        UpdatableAEAD serverKeys(rtt, Logger(), Version::V1);
        serverKeys.SetReadKey(*server.suite, server.readSecrets[EncryptionLevel::OneRTT]);
        serverKeys.SetWriteKey(*server.suite, server.writeSecrets[EncryptionLevel::OneRTT]);
        EXPECT_TRUE(opens(**client.Get1RTTSealer(), [&](Bytes& packet) {
            return bool(serverKeys.Open(packet, Time(Duration(1)), 1, KeyPhaseBit::Zero, {}));
        }));
        EXPECT_TRUE(opens(serverKeys, [&](Bytes& packet) {
            return bool((*client.Get1RTTOpener())->Open(packet, Time(Duration(1)), 1, KeyPhaseBit::Zero, {}));
        }));

        client.DiscardInitialKeys();
        client.SetHandshakeConfirmed();
        EXPECT_TRUE(client.GetInitialOpener().error().is(ErrKeysDropped));
        EXPECT_TRUE(client.GetHandshakeSealer().error().is(ErrKeysDropped));
    }
}

TEST(CryptoSetupTest, EachWayToFailHasItsCode) {
    struct {
        const char* what;
        ServerSslOptions server;
        platform::http::TlsSettings client = clientTlsSettings();
        Bytes parameters = Server::parameters();
        std::string error;
    } cases[] = {
        {.what = "another host", .error = "CRYPTO_ERROR 0x12a (local): bad certificate: hostname mismatch"},
        {.what = "no common group",
         .server = {.groups = "P-256"},
         .error = "CRYPTO_ERROR 0x128 (local): handshake failure"},
        {.what = "no application protocol",
         .server = {.applicationProtocol = ""},
         .error = "CRYPTO_ERROR 0x178 (local): no application protocol"},
        {.what = "bad transport parameters",
         .parameters = {0x04, 0x05},
         .error = "TRANSPORT_PARAMETER_ERROR (local): remaining length (0) smaller than parameter length (5)"},
    };
    cases[0].client.serverName = "other.tellun.example";
    for (auto& [what, serverOptions, clientSettings, parameters, error] : cases) {
        Server server(serverOptions, parameters);
        Handshake handshake(clientSettings);
        auto result = handshake.run(server);
        ASSERT_FALSE(result) << what;
        EXPECT_EQ(result.error().text(), error) << what;
    }
}

TEST(CryptoSetupTest, RefusesMessagesAtTheWrongLevel) {
    Server server;
    Handshake handshake;
    ASSERT_TRUE(handshake.client->StartHandshake());
    ASSERT_TRUE(server.tls.HandleMessage(handshake.client->NextEvent().Data, EncryptionLevel::Initial));
    ASSERT_GT(server.messages.size(), 1u);
    ASSERT_TRUE(handshake.client->HandleMessage(server.messages[0].bytes, EncryptionLevel::Initial));
    auto result = handshake.client->HandleMessage(server.messages[1].bytes, EncryptionLevel::Initial);
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().as<TransportError>()->ErrorCode, cryptoError(10));
}

TEST(TlsEngineTest, LevelsCountDifferentlyThere) {
    using enum EncryptionLevel;
    std::uint32_t tlsLevel = 0;
    for (EncryptionLevel level : {Initial, ZeroRTT, Handshake, OneRTT}) {
        EXPECT_EQ(ToTLSEncryptionLevel(level), tlsLevel);
        EXPECT_EQ(FromTLSEncryptionLevel(tlsLevel++), level);
    }
    EXPECT_THROW(FromTLSEncryptionLevel(tlsLevel), InternalFault);
}
