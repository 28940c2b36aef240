#pragma once
// The TLS handshake of one connection: takes the peer's handshake messages, gives ours, and holds the keys of
// every encryption level for as long as they are valid. The tunnel's connections are clients; the server's role gives
// them somebody to talk to in tests. Used under the connection's lock.
//
//     setup->StartHandshake();
//     for (Event event = setup->NextEvent(); event.Kind != EventNoEvent; event = setup->NextEvent()) …
//     setup->HandleMessage(bytes, level, now);     // and its events, and so on

#include "engine/quic/crypto/SessionCache.h"
#include "engine/quic/crypto/TlsEngine.h"
#include "engine/quic/crypto/UpdatableAEAD.h"
#include "engine/quic/wire/TransportParameters.h"

namespace engine::quic {

enum EventKind : std::uint8_t {
    EventNoEvent = 1,
    EventWriteInitialData,
    EventWriteHandshakeData,
    EventReceivedReadKeys, // packets that waited for keys may open now
    EventDiscard0RTTKeys,
    EventReceivedTransportParameters,
    EventRestoredTransportParameters,
    EventHandshakeComplete,
};
std::string String(EventKind);

struct Event {
    EventKind Kind = EventNoEvent;
    Bytes Data;
    std::optional<quic::TransportParameters> TransportParameters;
};

class CryptoSetup final : private TlsEngine::Handler {
public:
    struct Settings {
        ConnectionID destConnID; // of the client's first packet
        quic::TransportParameters ourParams;
        quic::Version version = quic::Version::V1;
        bool allow0RTT = false;
        Recorder* recorder = nullptr; // must outlive the setup
    };
    /// Without `sessions`, nothing is resumed. `rttStats` must outlive the setup, here and below.
    static Result<std::unique_ptr<CryptoSetup>> NewCryptoSetupClient(const Settings&,
                                                                     const platform::http::TlsSettings&,
                                                                     std::shared_ptr<SessionCache> sessions,
                                                                     const RTTStats& rttStats, Logger);
    /// `tls` is what newServerSsl takes.
    static Result<std::unique_ptr<CryptoSetup>> NewCryptoSetupServer(const Settings&, SSL_CTX& tls,
                                                                     const RTTStats& rttStats, Logger);

    /// Failures are transport errors; they end the connection.
    Result<> StartHandshake();
    Result<> HandleMessage(ByteView message, EncryptionLevel, Time now);
    /// The oldest event that was not taken yet.
    Event NextEvent();
    /// For a server whose handshake is complete: a message for the 1-RTT level that lets the client come back. Empty
    /// when the TLS settings have tickets switched off.
    Result<Bytes> GetSessionTicket();
    /// Ends TLS, not the keys: the connection may still say why it closes.
    void Close() { tls_->Close(); }

    /// After a Retry the Initial keys come from the server's connection ID.
    void ChangeConnectionID(const ConnectionID&);
    void DiscardInitialKeys();
    /// Ends the Handshake keys and permits key updates.
    void SetHandshakeConfirmed();
    Result<> SetLargest1RTTAcked(PacketNumber number) { return aead_.SetLargestAcked(number); }

    /// ErrKeysNotYetAvailable or ErrKeysDropped when there is none now.
    Result<LongHeaderSealer*> GetInitialSealer() const;
    Result<LongHeaderOpener*> GetInitialOpener() const;
    Result<LongHeaderSealer*> GetHandshakeSealer() const;
    Result<LongHeaderOpener*> GetHandshakeOpener() const;
    Result<LongHeaderSealer*> Get0RTTSealer() const;
    Result<LongHeaderOpener*> Get0RTTOpener() const;
    Result<ShortHeaderSealer*> Get1RTTSealer();
    /// A server gives up the 0-RTT keys here, some time after the handshake.
    Result<ShortHeaderOpener*> Get1RTTOpener(Time now);

    quic::Version Version() const { return version_; }
    struct State {
        const platform::http::TlsState& TLS; // complete with the handshake
        bool Used0RTT; // the server has taken the client's early data
    };
    /// Valid for as long as the setup.
    State ConnectionState() const { return {tls_->State(), used0RTT_}; }

private:
    CryptoSetup(Perspective, const Settings&, const RTTStats&, Logger);
    Result<> attach(Result<SslPointer> ssl);
    void restoreParameters(ByteView data);

    Result<> readSecret(EncryptionLevel, const CipherSuite&, ByteView secret) override;
    Result<> writeSecret(EncryptionLevel, const CipherSuite&, ByteView secret) override;
    Result<> writeMessage(ByteView) override;
    Result<> peerTransportParameters(ByteView) override;
    Result<> handshakeDone() override;
    Result<> newSession(ByteView session, bool allowsEarlyData) override;
    bool clientReturns(ByteView ticketData) override;

    const Perspective perspective_;
    const quic::Version version_;
    const TransportParameters ourParams_;
    const bool allow0RTT_;
    const RTTStats& rttStats_;
    Logger logger_;
    LongHeaderKeys initial_;
    LongHeaderKeys zeroRTT_;
    LongHeaderKeys handshake_;
    UpdatableAEAD aead_;
    bool has1RTTSealer_ = false;
    bool has1RTTOpener_ = false;
    bool used0RTT_ = false;
    std::shared_ptr<SessionCache> sessions_; // of a client; may be null
    std::string serverName_; // its key
    std::optional<TransportParameters> zeroRTTParameters_; // what a client's early data keeps to
    std::optional<TransportParameters> peerParams_;
    EncryptionLevel writeLevel_ = EncryptionLevel::Initial;
    std::optional<Bytes> ticket_; // while one is being made
    Time handshakeCompleteTime_ = noTime;
    std::deque<Event> events_;
    std::unique_ptr<TlsEngine> tls_;
};

} // namespace engine::quic
