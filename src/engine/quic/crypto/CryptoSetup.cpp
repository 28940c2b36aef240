/*
 * Drives a TLS engine and turns its callbacks into stored keys and queued events. The connection
 * calls in through StartHandshake and HandleMessage; the engine answers through the private
 * Handler methods, which install openers and sealers or append to `events_`, and the connection
 * then drains that queue with NextEvent. Keys are fetched through the getters, whose error tells
 * whether keys are still to come or already gone. The factories attach the engine before they hand
 * out a setup, because the other methods use `tls_` without checking it.
 */
#include "engine/quic/crypto/CryptoSetup.h"

#include "engine/quic/wire/Varint.h"

namespace engine::quic {

namespace {

// In the order of EventKind, which starts at 1: String looks up EventWriteInitialData, 2, at index
// 1. A new kind needs its name at the same place.
constexpr std::array eventNames{
    "EventNoEvent",
    "EventWriteInitialData",
    "EventWriteHandshakeData",
    "EventReceivedReadKeys",
    "EventDiscard0RTTKeys",
    "EventReceivedTransportParameters",
    "EventRestoredTransportParameters",
    "EventHandshakeComplete",
};

// What both sides keep with a TLS session: this, the revision, and the server's limits if early data is allowed.
constexpr std::string_view sessionMark = "vexnora1";
// Both readers of this data refuse any other number, so a change of the layout needs a new one
// here.
constexpr std::uint64_t sessionRevision = 5;

// Without `limits` the data ends after the revision, which restoreParameters reads as a session
// without early data.
Bytes sessionData(const TransportParameters* limits) {
    Bytes data;
    append(data, platform::bytesOf(sessionMark));
    quicvarint::Append(data, sessionRevision);
    if (limits) append(data, limits->MarshalForSessionTicket());
    return data;
}

/// What a server reads of its own ticket.
Result<TransportParameters> parametersOfTicket(ByteView data) {
    Reader reader(data);
    if (platform::textOf(reader.bytes(sessionMark.size())) != sessionMark) return fail("not a ticket of ours");
    const std::uint64_t revision = reader.varint();
    if (reader.error()) return fail("failed to read session ticket revision");
    if (revision != sessionRevision) return fail(fmt::format("unknown session ticket revision: {}", revision));
    auto parameters = TransportParameters::UnmarshalFromSessionTicket(reader.rest());
    if (parameters) return parameters;
    return fail("unmarshaling transport parameters from session ticket failed: " + parameters.error().text());
}

// Lends the keys without giving them away: the pointer is good only until the setup drops or
// replaces them. The caller chooses the error, since an empty pointer doesn't show whether keys
// are late or gone.
template <class Keys>
Result<Keys*> heldOr(const std::unique_ptr<Keys>& keys, const platform::Error& error) {
    if (!keys) return fail(error);
    return keys.get();
}

} // namespace

std::string String(EventKind kind) {
    return kind >= 1 && kind <= eventNames.size() ? eventNames[kind - 1u] : "Unknown EventKind";
}

// MARK: construction

CryptoSetup::CryptoSetup(Perspective perspective, const Settings& settings, const RTTStats& rttStats, Logger logger)
    : perspective_(perspective), version_(settings.version), ourParams_(settings.ourParams),
      allow0RTT_(settings.allow0RTT), rttStats_(rttStats), logger_(logger),
      initial_(NewInitialAEAD(settings.destConnID, perspective, settings.version)),
      aead_(rttStats, std::move(logger), settings.version, settings.recorder) {}

// Takes the unopened result of the SSL factories, so that both roles share one path for their
// failures. `tls_` is set only when the parameters could be marshaled too.
Result<> CryptoSetup::attach(Result<SslPointer> ssl) {
    if (!ssl) return fail(ssl.error());
    auto parameters = ourParams_.Marshal(perspective_);
    if (!parameters) return fail(parameters.error());
    // TlsEngine::Handler is a private base, so this conversion has to happen inside the class;
    // make_unique couldn't do it.
    TlsEngine::Handler& handler = *this;
    tls_ = std::make_unique<TlsEngine>(std::move(*ssl), std::move(*parameters), handler);
    return {};
}

Result<std::unique_ptr<CryptoSetup>> CryptoSetup::NewCryptoSetupClient(const Settings& settings,
                                                                       const platform::http::TlsSettings& tls,
                                                                       std::shared_ptr<SessionCache> sessions,
                                                                       const RTTStats& rttStats, Logger logger) {
    std::unique_ptr<CryptoSetup> setup(new CryptoSetup(Perspective::Client, settings, rttStats, std::move(logger)));
    StoredSession session;
    // No cache and no entry for this server come to the same thing: an empty session, and a
    // handshake from scratch.
    if (sessions) session = sessions->Get(tls.serverName).value_or(StoredSession{});
    setup->sessions_ = std::move(sessions);
    setup->serverName_ = tls.serverName;
    if (auto attached = setup->attach(newClientSsl(tls, session.tls)); !attached) return fail(attached.error());
    // A resumed TLS 1.3 handshake brings no certificates from the server, so the ones kept with
    // the session are handed over.
    setup->tls_->SetSessionCertificates(std::move(session.certificates));
    // This comes after attach because restoring may switch on early data in the engine.
    if (!session.data.empty()) setup->restoreParameters(session.data);
    return setup;
}

Result<std::unique_ptr<CryptoSetup>> CryptoSetup::NewCryptoSetupServer(const Settings& settings, SSL_CTX& tls,
                                                                       const RTTStats& rttStats, Logger logger) {
    std::unique_ptr<CryptoSetup> setup(new CryptoSetup(Perspective::Server, settings, rttStats, std::move(logger)));
    if (auto attached = setup->attach(newServerSsl(tls)); !attached) return fail(attached.error());
    if (settings.allow0RTT) setup->tls_->EnableEarlyData();
    return setup;
}

// MARK: the handshake

Result<> CryptoSetup::StartHandshake() {
    // The client's 0-RTT sealer is installed only by writeSecret, a callback of the engine, so it
    // can't be looked for before the engine has started. Early data needs the restored parameters
    // as well, and their event tells the connection which limits it may use.
    if (auto started = tls_->Start(); !started) return started;
    if (zeroRTT_.sealer && zeroRTTParameters_) {
        logger_.Debugf("Doing 0-RTT.");
        events_.push_back({.Kind = EventRestoredTransportParameters, .TransportParameters = zeroRTTParameters_});
    } else {
        logger_.Debugf("Not doing 0-RTT. Has sealer: {}, has params: {}", zeroRTT_.sealer != nullptr,
                       zeroRTTParameters_.has_value());
    }
    return {};
}

Result<> CryptoSetup::HandleMessage(ByteView message, EncryptionLevel level, Time now) {
    auto handled = tls_->HandleMessage(message, level);
    // Only the first time counts: Get1RTTOpener measures from it how long a server keeps its 0-RTT
    // opener, and later messages must not extend that.
    if (tls_->HandshakeDone() && !isSet(handshakeCompleteTime_)) handshakeCompleteTime_ = now;
    return handled;
}

Event CryptoSetup::NextEvent() {
    // The default event is EventNoEvent, which ends the caller's loop.
    if (events_.empty()) return {};
    Event event = std::move(events_.front());
    events_.pop_front();
    return event;
}

// MARK: the engine's events

Result<> CryptoSetup::readSecret(EncryptionLevel level, const CipherSuite& suite, ByteView secret) {
    switch (level) {
    case EncryptionLevel::ZeroRTT:
        // 0-RTT data flows from client to server only, so a client has nothing to read with such a
        // key; writeSecret refuses the opposite case.
        if (perspective_ == Perspective::Client) return fail("Received 0-RTT read key for the client");
        zeroRTT_.opener = std::make_unique<LongHeaderOpener>(suite, secret, version_);
        used0RTT_ = true;
        break;
    case EncryptionLevel::Handshake:
        handshake_.opener = std::make_unique<LongHeaderOpener>(suite, secret, version_);
        break;
    case EncryptionLevel::OneRTT:
        // `aead_` exists from construction and serves both directions, so the two flags, not a
        // null pointer, tell the getters whether it has keys.
        aead_.SetReadKey(suite, secret);
        has1RTTOpener_ = true;
        break;
    case EncryptionLevel::Initial: return fail("unexpected read encryption level");
    }
    logger_.Debugf("Installed {} Read keys (using {})", String(level), suite.name);
    // Queued after the opener is in place, so that packets tried again on this event find it.
    events_.push_back({.Kind = EventReceivedReadKeys});
    return {};
}

Result<> CryptoSetup::writeSecret(EncryptionLevel level, const CipherSuite& suite, ByteView secret) {
    switch (level) {
    case EncryptionLevel::ZeroRTT:
        if (perspective_ == Perspective::Server) return fail("Received 0-RTT write key for the server");
        zeroRTT_.sealer = std::make_unique<LongHeaderSealer>(suite, secret, version_);
        break;
    case EncryptionLevel::Handshake:
        handshake_.sealer = std::make_unique<LongHeaderSealer>(suite, secret, version_);
        break;
    case EncryptionLevel::OneRTT:
        aead_.SetWriteKey(suite, secret);
        has1RTTSealer_ = true;
        break;
    case EncryptionLevel::Initial: return fail("unexpected write encryption level");
    }
    logger_.Debugf("Installed {} Write keys (using {})", String(level), suite.name);
    // writeMessage gets no level from the engine and relies on this one, so it must follow each
    // new write key that carries handshake messages.
    if (level != EncryptionLevel::ZeroRTT) writeLevel_ = level; // early data has no messages
    // With 1-RTT keys a client has no more use for early data. Only the sealer goes; a server's
    // opener stays for late packets until Get1RTTOpener drops it.
    if (level == EncryptionLevel::OneRTT && std::exchange(zeroRTT_.sealer, nullptr))
        logger_.Debugf("Dropping 0-RTT keys.");
    return {};
}

Result<> CryptoSetup::writeMessage(ByteView message) {
    Bytes data(message.begin(), message.end());
    // The level of the newest write keys decides where the message goes: Initial and Handshake
    // messages become events, 1-RTT messages are taken only as session tickets.
    switch (writeLevel_) {
    case EncryptionLevel::Initial: events_.push_back({EventWriteInitialData, std::move(data), {}}); return {};
    case EncryptionLevel::Handshake: events_.push_back({EventWriteHandshakeData, std::move(data), {}}); return {};
    case EncryptionLevel::OneRTT:
        // `ticket_` has a value only while GetSessionTicket runs. An empty value means that the
        // ticket is still awaited; the first message fills it and further ones are dropped.
        if (!ticket_) return fail("unexpected write");
        if (ticket_->empty())
            ticket_ = std::move(data);
        else
            logger_.Debugf("unexpected multiple session tickets");
        return {};
    case EncryptionLevel::ZeroRTT: break;
    }
    return fail("unexpected write encryption level: " + String(writeLevel_));
}

Result<> CryptoSetup::peerTransportParameters(ByteView bytes) {
    const bool isClient = perspective_ == Perspective::Client;
    if (zeroRTT_.sealer) { // the message with the server's parameters also says whether it takes early data
        used0RTT_ = tls_->EarlyDataAccepted();
        if (!used0RTT_) {
            logger_.Debugf("0-RTT was rejected. Dropping 0-RTT keys.");
            zeroRTT_.sealer.reset();
            // Queued ahead of the received parameters, so the connection learns that its early
            // data was refused before it gets the new limits.
            events_.push_back({.Kind = EventDiscard0RTTKeys});
        }
    }
    // Parsed in the role of the sender, which is the opposite of ours.
    auto parameters = TransportParameters::Unmarshal(bytes, isClient ? Perspective::Server : Perspective::Client);
    if (!parameters) return fail(parameters.error());
    // The copy stays for newSession, which stores it as the limits of a later 0-RTT; the event
    // takes the original.
    peerParams_ = *parameters;
    events_.push_back({.Kind = EventReceivedTransportParameters, .TransportParameters = std::move(*parameters)});
    return {};
}

Result<> CryptoSetup::handshakeDone() {
    events_.push_back({.Kind = EventHandshakeComplete});
    return {};
}

// MARK: resumption

void CryptoSetup::restoreParameters(ByteView data) {
    // Nothing in here fails the connection: with a foreign mark, another revision or unreadable
    // parameters the handshake goes on without early data, and the log says why.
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
    // Parameters and the engine's switch are set together, so early data is never enabled without
    // limits to keep to.
    if (!allow0RTT_) return;
    zeroRTTParameters_ = std::move(*parameters);
    tls_->EnableEarlyData();
}

// Without a cache, as in a server, the session is dropped. Otherwise it is stored even if early
// data isn't allowed: the limits are then left out, and a later connection can resume but sends no
// 0-RTT.
Result<> CryptoSetup::newSession(ByteView session, bool allowsEarlyData) {
    if (!sessions_) return {};
    const TransportParameters* limits = allowsEarlyData && peerParams_ ? &*peerParams_ : nullptr;
    sessions_->Put(serverName_, {.tls = Bytes(session.begin(), session.end()),
                                 .data = sessionData(limits),
                                 .certificates = tls_->State().peerCertificates});
    return {};
}

Result<Bytes> CryptoSetup::GetSessionTicket() {
    // Opens the slot that writeMessage fills while the engine sends. The exchange below closes it
    // again, also after a failure, so that later 1-RTT messages are refused once more.
    ticket_.emplace();
    // The ticket carries our own parameters, since the server keeps no list of sessions here and
    // clientReturns compares them with those in force then.
    auto sent = tls_->SendSessionTicket(sessionData(&ourParams_));
    Bytes ticket = *std::exchange(ticket_, std::nullopt);
    if (!sent) return fail(sent.error());
    return ticket;
}

// Decides on early data: the client will act on the limits in the ticket before it sees ours, so
// they must still hold. The limit of connection IDs has to be equal, not just as large: a ticket
// with 4 is refused when we now offer 8.
bool CryptoSetup::clientReturns(ByteView ticketData) {
    auto stored = parametersOfTicket(ticketData);
    if (!stored) {
        logger_.Debugf("Unmarshalling session ticket failed: {}", stored.error().text());
    } else if (!ourParams_.KeepsLimitsOf(*stored) ||
               ourParams_.ActiveConnectionIDLimit != stored->ActiveConnectionIDLimit) {
        logger_.Debugf("Transport parameters changed. Rejecting 0-RTT.");
    } else if (!allow0RTT_) {
        logger_.Debugf("0-RTT not allowed. Rejecting 0-RTT.");
    } else {
        return true;
    }
    return false;
}

// MARK: keys

void CryptoSetup::ChangeConnectionID(const ConnectionID& id) { initial_ = NewInitialAEAD(id, perspective_, version_); }

// This also changes what the Handshake and 0-RTT openers' getters report: once the Initial keys
// are gone, missing keys count as dropped and no longer as pending.
void CryptoSetup::DiscardInitialKeys() {
    if (initial_.sealer) logger_.Debugf("Dropping Initial keys.");
    initial_ = {};
}

void CryptoSetup::SetHandshakeConfirmed() {
    aead_.SetHandshakeConfirmed();
    if (handshake_.sealer) logger_.Debugf("Dropping Handshake keys.");
    handshake_ = {};
}

Result<LongHeaderSealer*> CryptoSetup::GetInitialSealer() const { return heldOr(initial_.sealer, ErrKeysDropped); }
Result<LongHeaderOpener*> CryptoSetup::GetInitialOpener() const { return heldOr(initial_.opener, ErrKeysDropped); }
// Missing Handshake keys are either late or gone, and the Initial keys tell which: while those are
// held, the Handshake keys are still to come. This works only if the Initial keys are discarded
// after the Handshake keys have arrived.
Result<LongHeaderSealer*> CryptoSetup::GetHandshakeSealer() const {
    return heldOr(handshake_.sealer, initial_.sealer ? ErrKeysNotYetAvailable : ErrKeysDropped);
}
Result<LongHeaderOpener*> CryptoSetup::GetHandshakeOpener() const {
    return heldOr(handshake_.opener, initial_.opener ? ErrKeysNotYetAvailable : ErrKeysDropped);
}
Result<LongHeaderSealer*> CryptoSetup::Get0RTTSealer() const { return heldOr(zeroRTT_.sealer, ErrKeysDropped); }
// As long as the Initial opener is held, the 0-RTT key may still come, so a packet that overtook
// the client's first message is worth keeping.
Result<LongHeaderOpener*> CryptoSetup::Get0RTTOpener() const {
    return heldOr(zeroRTT_.opener, initial_.opener ? ErrKeysNotYetAvailable : ErrKeysDropped);
}
Result<ShortHeaderSealer*> CryptoSetup::Get1RTTSealer() {
    if (!has1RTTSealer_) return fail(ErrKeysNotYetAvailable);
    return &aead_;
}
Result<ShortHeaderOpener*> CryptoSetup::Get1RTTOpener(Time now) {
    // Late 0-RTT packets get three probe timeouts after the handshake: with a PTO of 100 ms, the
    // first call more than 300 ms later drops the opener. No timer does this, so without a call
    // the keys stay.
    if (zeroRTT_.opener && isSet(handshakeCompleteTime_) && now - handshakeCompleteTime_ > 3 * rttStats_.PTO(true)) {
        zeroRTT_.opener.reset();
        logger_.Debugf("Dropping 0-RTT keys.");
    }
    if (!has1RTTOpener_) return fail(ErrKeysNotYetAvailable);
    return &aead_;
}

} // namespace engine::quic
