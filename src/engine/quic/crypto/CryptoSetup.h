#pragma once
// The TLS handshake of one connection: takes the peer's handshake messages, gives ours, and holds the keys of
// every encryption level for as long as they are valid. Used under the connection's lock.
//
//     setup->StartHandshake();
//     for (Event event = setup->NextEvent(); event.Kind != EventKind::NoEvent; event = setup->NextEvent()) …
//     setup->HandleMessage(bytes, level);     // and its events, and so on

#include "engine/quic/crypto/SessionCache.h"
#include "engine/quic/crypto/TlsEngine.h"
#include "engine/quic/crypto/UpdatableAEAD.h"
#include "engine/quic/wire/TransportParameters.h"

namespace engine::quic {

enum class EventKind : std::uint8_t {
    NoEvent = 1,
    WriteInitialData,
    WriteHandshakeData,
    ReceivedReadKeys, // packets that waited for keys may open now
    Discard0RTTKeys,
    ReceivedTransportParameters,
    RestoredTransportParameters,
    HandshakeComplete,
};

struct Event {
    EventKind Kind = EventKind::NoEvent;
    Bytes Data;
    std::optional<quic::TransportParameters> TransportParameters;
};

class CryptoSetup final : private TlsEngine::Handler {
public:
    struct Settings {
        ConnectionID destConnID; // of the first packet
        quic::TransportParameters ourParams;
        platform::http::TlsSettings tls;
        quic::Version version = quic::Version::V1;
        std::shared_ptr<SessionCache> sessions{}; // none: nothing is resumed
        bool allow0RTT = false;
        Recorder* recorder = nullptr; // must outlive the setup
    };
    /// `rttStats` must outlive the setup.
    static Result<std::unique_ptr<CryptoSetup>> NewCryptoSetupClient(const Settings&, const RTTStats& rttStats, Logger);

    /// Failures are transport errors; they end the connection.
    Result<> StartHandshake();
    Result<> HandleMessage(ByteView message, EncryptionLevel);
    /// The oldest event that was not taken yet.
    Event NextEvent();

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
    Result<UpdatableAEAD*> Get1RTTSealer();
    Result<UpdatableAEAD*> Get1RTTOpener();

    quic::Version Version() const { return version_; }
    /// Has the server taken our early data?
    bool Used0RTT() const { return zeroRTTParameters_ && tls_->EarlyDataAccepted(); }
    const platform::http::TlsState& TlsState() const { return tls_->State(); }

private:
    CryptoSetup(const Settings&, const RTTStats&, Logger);
    void restoreParameters(ByteView data);
    void discard0RTTSealer();

    Result<> readSecret(EncryptionLevel, const CipherSuite&, ByteView secret) override;
    Result<> writeSecret(EncryptionLevel, const CipherSuite&, ByteView secret) override;
    Result<> writeMessage(ByteView) override;
    Result<> peerTransportParameters(ByteView) override;
    Result<> handshakeDone() override;
    Result<> newSession(ByteView session, bool allowsEarlyData) override;

    const quic::Version version_;
    Logger logger_;
    LongHeaderKeys initial_;
    LongHeaderKeys handshake_;
    UpdatableAEAD aead_;
    const std::shared_ptr<SessionCache> sessions_;
    const std::string serverName_;
    std::unique_ptr<LongHeaderSealer> zeroRTTSealer_;
    std::optional<TransportParameters> zeroRTTParameters_; // what early data keeps to
    std::optional<TransportParameters> peerParams_;
    bool has1RTTSealer_ = false;
    bool has1RTTOpener_ = false;
    EncryptionLevel writeLevel_ = EncryptionLevel::Initial;
    std::deque<Event> events_;
    std::unique_ptr<TlsEngine> tls_;
};

} // namespace engine::quic
