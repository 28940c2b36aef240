#include "engine/quic/crypto/CryptoSetup.h"

#include "engine/quic/wire/Varint.h"

namespace engine::quic {

namespace {

// What stands before the server's limits in a stored session.
constexpr std::string_view sessionMark = "vexnora1";
constexpr std::uint64_t sessionRevision = 5;

} // namespace

CryptoSetup::CryptoSetup(const Settings& settings, const RTTStats& rttStats, Logger logger)
    : version_(settings.version), logger_(logger),
      initial_(NewInitialAEAD(settings.destConnID, Perspective::Client, settings.version)),
      aead_(rttStats, std::move(logger), settings.version, settings.recorder), sessions_(settings.sessions),
      serverName_(settings.tls.serverName) {}

Result<std::unique_ptr<CryptoSetup>> CryptoSetup::NewCryptoSetupClient(const Settings& settings,
                                                                       const RTTStats& rttStats, Logger logger) {
    auto parameters = settings.ourParams.Marshal(Perspective::Client);
    if (!parameters) return fail(parameters.error());
    StoredSession session;
    if (settings.sessions) session = settings.sessions->Get(settings.tls.serverName).value_or(StoredSession{});
    auto ssl = newClientSsl(settings.tls, session.tls);
    if (!ssl) return fail(ssl.error());
    std::unique_ptr<CryptoSetup> setup(new CryptoSetup(settings, rttStats, std::move(logger)));
    TlsEngine::Handler& handler = *setup;
    setup->tls_ = std::make_unique<TlsEngine>(std::move(*ssl), std::move(*parameters), handler);
    if (settings.allow0RTT && !session.data.empty()) setup->restoreParameters(session.data);
    return setup;
}

void CryptoSetup::restoreParameters(ByteView data) {
    Reader reader(data);
    Result<TransportParameters> parameters = fail("not a session of ours");
    if (platform::textOf(reader.bytes(sessionMark.size())) == sessionMark) {
        const std::uint64_t revision = reader.varint();
        if (revision != sessionRevision)
            parameters = fail(fmt::format("mismatching version. Got {}, expected {}", revision, sessionRevision));
        else if (reader.remaining() == 0)
            return; // the server allows no early data
        else
            parameters = TransportParameters::UnmarshalFromSessionTicket(reader.rest());
    }
    if (!parameters)
        return logger_.Debugf("Restoring of transport parameters from session ticket failed: {}",
                              parameters.error().text());
    zeroRTTParameters_ = std::move(*parameters);
    tls_->EnableEarlyData();
}

Result<> CryptoSetup::newSession(ByteView session, bool allowsEarlyData) {
    if (!sessions_) return {};
    StoredSession stored{.tls = Bytes(session.begin(), session.end()), .data = {}};
    append(stored.data, platform::bytesOf(sessionMark));
    quicvarint::Append(stored.data, sessionRevision);
    if (allowsEarlyData && peerParams_) append(stored.data, peerParams_->MarshalForSessionTicket());
    sessions_->Put(serverName_, std::move(stored));
    return {};
}

Result<> CryptoSetup::StartHandshake() {
    if (auto started = tls_->Start(); !started) return started;
    if (zeroRTTSealer_ && zeroRTTParameters_) {
        logger_.Debugf("Doing 0-RTT.");
        events_.push_back({.Kind = EventKind::RestoredTransportParameters, .TransportParameters = zeroRTTParameters_});
    } else {
        logger_.Debugf("Not doing 0-RTT. Has sealer: {}, has params: {}", zeroRTTSealer_ != nullptr,
                       zeroRTTParameters_.has_value());
    }
    return {};
}

Result<> CryptoSetup::HandleMessage(ByteView message, EncryptionLevel level) {
    return tls_->HandleMessage(message, level);
}

Event CryptoSetup::NextEvent() {
    if (events_.empty()) return {};
    Event event = std::move(events_.front());
    events_.pop_front();
    return event;
}

// MARK: the engine's events

Result<> CryptoSetup::readSecret(EncryptionLevel level, const CipherSuite& suite, ByteView secret) {
    if (level == EncryptionLevel::Handshake) {
        handshake_.opener = std::make_unique<LongHeaderOpener>(suite, secret, version_);
    } else if (level == EncryptionLevel::OneRTT) {
        aead_.SetReadKey(suite, secret);
        has1RTTOpener_ = true;
    } else {
        return fail("unexpected read encryption level");
    }
    logger_.Debugf("Installed {} Read keys (using {})", String(level), suite.name);
    events_.push_back({.Kind = EventKind::ReceivedReadKeys});
    return {};
}

Result<> CryptoSetup::writeSecret(EncryptionLevel level, const CipherSuite& suite, ByteView secret) {
    if (level == EncryptionLevel::ZeroRTT) {
        zeroRTTSealer_ = std::make_unique<LongHeaderSealer>(suite, secret, version_);
        return {}; // our messages go on at the Initial level
    }
    if (level == EncryptionLevel::Handshake) {
        handshake_.sealer = std::make_unique<LongHeaderSealer>(suite, secret, version_);
    } else if (level == EncryptionLevel::OneRTT) {
        aead_.SetWriteKey(suite, secret);
        has1RTTSealer_ = true;
        discard0RTTSealer();
    } else {
        return fail("unexpected write encryption level");
    }
    writeLevel_ = level;
    logger_.Debugf("Installed {} Write keys (using {})", String(level), suite.name);
    return {};
}

void CryptoSetup::discard0RTTSealer() {
    if (!std::exchange(zeroRTTSealer_, nullptr)) return;
    if (tls_->EarlyDataAccepted()) return logger_.Debugf("Dropping 0-RTT keys.");
    logger_.Debugf("0-RTT was rejected. Dropping 0-RTT keys.");
    events_.push_back({.Kind = EventKind::Discard0RTTKeys});
}

Result<> CryptoSetup::writeMessage(ByteView message) {
    Event event{.Data = Bytes(message.begin(), message.end())};
    switch (writeLevel_) {
    case EncryptionLevel::Initial: event.Kind = EventKind::WriteInitialData; break;
    case EncryptionLevel::Handshake: event.Kind = EventKind::WriteHandshakeData; break;
    default: return fail("unexpected write");
    }
    events_.push_back(std::move(event));
    return {};
}

Result<> CryptoSetup::peerTransportParameters(ByteView bytes) {
    auto parameters = TransportParameters::Unmarshal(bytes, Perspective::Server);
    if (!parameters) return fail(parameters.error());
    peerParams_ = *parameters;
    events_.push_back({.Kind = EventKind::ReceivedTransportParameters, .TransportParameters = std::move(*parameters)});
    return {};
}

Result<> CryptoSetup::handshakeDone() {
    events_.push_back({.Kind = EventKind::HandshakeComplete});
    return {};
}

// MARK: keys

void CryptoSetup::ChangeConnectionID(const ConnectionID& id) {
    initial_ = NewInitialAEAD(id, Perspective::Client, version_);
}

void CryptoSetup::DiscardInitialKeys() {
    if (initial_.sealer) logger_.Debugf("Dropping Initial keys.");
    initial_ = {};
}

void CryptoSetup::SetHandshakeConfirmed() {
    aead_.SetHandshakeConfirmed();
    if (handshake_.sealer) logger_.Debugf("Dropping Handshake keys.");
    handshake_ = {};
}

Result<LongHeaderSealer*> CryptoSetup::GetInitialSealer() const {
    if (!initial_.sealer) return fail(ErrKeysDropped);
    return initial_.sealer.get();
}
Result<LongHeaderOpener*> CryptoSetup::GetInitialOpener() const {
    if (!initial_.opener) return fail(ErrKeysDropped);
    return initial_.opener.get();
}
Result<LongHeaderSealer*> CryptoSetup::GetHandshakeSealer() const {
    if (!handshake_.sealer) return fail(initial_.sealer ? ErrKeysNotYetAvailable : ErrKeysDropped);
    return handshake_.sealer.get();
}
Result<LongHeaderOpener*> CryptoSetup::GetHandshakeOpener() const {
    if (!handshake_.opener) return fail(initial_.opener ? ErrKeysNotYetAvailable : ErrKeysDropped);
    return handshake_.opener.get();
}
Result<LongHeaderSealer*> CryptoSetup::Get0RTTSealer() const {
    if (!zeroRTTSealer_) return fail(ErrKeysDropped);
    return zeroRTTSealer_.get();
}
Result<UpdatableAEAD*> CryptoSetup::Get1RTTSealer() {
    if (!has1RTTSealer_) return fail(ErrKeysNotYetAvailable);
    return &aead_;
}
Result<UpdatableAEAD*> CryptoSetup::Get1RTTOpener() {
    if (!has1RTTOpener_) return fail(ErrKeysNotYetAvailable);
    return &aead_;
}

} // namespace engine::quic
