/*
 * Builds a client connection, works the server's transport parameters into it, keeps its timers
 * and brings it to an end. `create` registers our connection ID, makes the parts that depend on
 * one another in order and drains the first handshake events. The server's parameters come in two
 * steps: they are checked and stored during the handshake and applied when it completes, while
 * remembered ones are applied at once for early data. A failure is noted in `error_`, which stops
 * the work of the timer until the owner calls `finish` to tell the streams, the registry and,
 * where it makes sense, the server.
 */
#include "engine/quic/conn/Connection.h"

#include "coding/Text.h"

namespace engine::quic {

using namespace std::chrono_literals;

namespace {

constexpr Duration advertisedMaxAckDelay = 26ms; // 1 ms more than we take, for the timer's inaccuracy
// This is how many of the server's connection IDs we offer to hold. The server's own figure, which
// is about ours, goes to connIDGenerator_ instead.
constexpr std::uint64_t activeConnectionIDLimit = 4;

} // namespace

// MARK: construction

Result<std::unique_ptr<Connection>> Connection::create(Settings settings, Time now) {
    // A client makes up the ID for its first packets. The server names its own later, and
    // `switchDestConnID` then replaces this one.
    auto destConnID = GenerateConnectionIDForInitial();
    if (!destConnID) return fail(destConnID.error());
    auto srcConnID = settings.connIDs->AddConnectionID();
    if (!srcConnID) return fail(srcConnID.error());
    // From here on our ID stands in the registry, so each failure below has to take it out again;
    // a plain return would leave an entry with no connection behind it.
    auto giveUp = [&](const platform::Error& error) {
        settings.connIDs->RemoveConnectionID(*srcConnID);
        return fail(error);
    };
    // The constructor is private, so std::make_unique could not reach it.
    std::unique_ptr<Connection> connection(new Connection(settings, *srcConnID, *destConnID, now));
    Connection& c = *connection;
    auto textOf = [](const auto& address) { return address ? address->text() : "?"; };
    c.logger_.Infof("Starting new connection to {} ({} -> {}), source connection ID {}, destination connection ID {}, "
                    "version {}",
                    settings.tls.serverName, textOf(settings.localAddr), textOf(settings.remoteAddr),
                    srcConnID->String(), destConnID->String(), String(c.version_));
    // The crypto setup is handed the connection's RTT statistics, logger and recorder and the
    // parameters built from its config, so it can be made only after the constructor has run. The
    // unpacker and the packer need it in turn, which is why all three are filled in here.
    auto setup = CryptoSetup::NewCryptoSetupClient({.destConnID = *destConnID,
                                                    .ourParams = c.ownParameters(),
                                                    .version = c.version_,
                                                    .allow0RTT = settings.allow0RTT,
                                                    .recorder = c.recorder_.get()},
                                                   settings.tls, c.config_.Sessions, c.rttStats_, c.logger_);
    if (!setup) return giveUp(setup.error());
    c.cryptoSetup_ = std::move(*setup);
    // A short header carries its destination ID without a length, so the unpacker has to be told
    // how long ours is.
    c.unpacker_.emplace(*c.cryptoSetup_, srcConnID->Len());
    c.packer_.emplace(PacketPacker::Sources{.srcConnID = *srcConnID,
                                            .connIDManager = c.connIDManager_,
                                            .cryptoSetup = *c.cryptoSetup_,
                                            .cryptoStreams = c.cryptoStreams_,
                                            .sentPacketHandler = c.sentPacketHandler_,
                                            .receivedPacketHandler = c.receivedPacketHandler_,
                                            .retransmissionQueue = c.retransmissionQueue_,
                                            .framer = c.framer_,
                                            .datagramQueue = c.datagramQueue_});
    c.recordStarted(settings);
    c.record(trace::ParametersSet{.Parameters = c.ownParameters()});
    // An earlier connection under the same key may have left a token and its RTT. Both must be in
    // place before the first packet is packed: the token travels in Initial packets, and the RTT
    // takes the place of the default guess on which the first timeouts rest.
    if (const auto& store = c.config_.TokenStore)
        if (auto token = store->Pop(c.tokenStoreKey_)) {
            c.packer_->SetToken(std::move(token->data));
            c.rttStats_.SetInitialRTT(token->rtt);
        }
    // The events of the start have to be drained here. handleCryptoFrame drains them too, but not
    // before the server has answered, and it can't answer until our first message has left.
    if (auto started = c.cryptoSetup_->StartHandshake(); !started) return giveUp(started.error());
    if (auto handled = c.handleHandshakeEvents(now); !handled) return giveUp(handled.error());
    return connection;
}

// Several members are given lambdas that hold `this`, so the object must stay where it was made;
// `create` keeps it behind a unique_ptr. Members are initialised in the order of their declaration
// in the class, whatever the order here, so those that others are built from, such as trace_ for
// recorder_ and rttStats_ for connFlowController_, must stay declared before them.
// handshakeDestConnID_ starts out equal to origDestConnID_; only the former changes later.
Connection::Connection(const Settings& settings, const ConnectionID& srcConnID, const ConnectionID& destConnID,
                       Time now)
    : config_(settings.config), version_(settings.version), versionNegotiated_(settings.versionNegotiated),
      dontFragment_(settings.dontFragment),
      tokenStoreKey_(settings.tls.serverName.empty() && settings.remoteAddr ? settings.remoteAddr->text()
                                                                            : settings.tls.serverName),
      logger_(settings.logger), srcConnID_(srcConnID), origDestConnID_(destConnID), handshakeDestConnID_(destConnID),
      trace_(config_.Tracer ? config_.Tracer(destConnID) : nullptr),
      recorder_(trace_ ? trace_->AddProducer() : nullptr),
      connFlowController_(
          static_cast<ByteCount>(config_.InitialConnectionReceiveWindow),
          static_cast<ByteCount>(config_.MaxConnectionReceiveWindow),
          [this](ByteCount increase) {
              const auto& allows = config_.AllowConnectionWindowIncrease;
              return !allows || allows(*this, connFlowController_.ReceiveWindowSize() + increase);
          },
          rttStats_, logger_),
      framer_(connFlowController_),
      streams_({.perspective = Perspective::Client,
                .maxIncomingBidiStreams = config_.MaxIncomingStreams,
                .maxIncomingUniStreams = config_.MaxIncomingUniStreams,
                .newFlowController = [this](StreamID id) { return newFlowController(id); }},
               framer_),
      connIDManager_(destConnID, settings.connIDs,
                     [this](Frame frame) { framer_.QueueControlFrame(std::move(frame)); }),
      connIDGenerator_(srcConnID, settings.connIDs,
                       [this](Frame frame) { framer_.QueueControlFrame(std::move(frame)); }),
      frameParser_({.datagrams = config_.EnableDatagrams, .resetStreamAt = config_.EnableStreamResetPartialDelivery}),
      receivedPacketHandler_(logger_),
      sentPacketHandler_(
          {.InitialPacketNumber = settings.initialPacketNumber,
           .InitialMaxDatagramSize = config_.InitialPacketSize,
           .EnableECN = settings.ecn,
           .Recorder = recorder_.get()},
          rttStats_, connStats_, [this](PacketNumber number) { receivedPacketHandler_.IgnorePacketsBelow(number); },
          logger_),
      maxDatagramSize_(config_.InitialPacketSize), creationTime_(now), lastPacketReceivedTime_(now) {}

Connection::~Connection() = default;

// `create` calls this twice, for the handshake and for the trace, and both must tell the same.
// They do because it reads nothing but constants and the const members config_ and srcConnID_.
TransportParameters Connection::ownParameters() const {
    const auto streamWindow = static_cast<ByteCount>(config_.InitialStreamReceiveWindow);
    return {.InitialMaxStreamDataBidiLocal = streamWindow,
            .InitialMaxStreamDataBidiRemote = streamWindow,
            .InitialMaxStreamDataUni = streamWindow,
            .InitialMaxData = static_cast<ByteCount>(config_.InitialConnectionReceiveWindow),
            .MaxAckDelay = advertisedMaxAckDelay,
            .MaxUDPPayloadSize = maxPacketBufferSize,
            .MaxUniStreamNum = config_.MaxIncomingUniStreams,
            .MaxBidiStreamNum = config_.MaxIncomingStreams,
            .MaxIdleTimeout = config_.MaxIdleTimeout,
            .InitialSourceConnectionID = srcConnID_,
            .ActiveConnectionIDLimit = activeConnectionIDLimit,
            .MaxDatagramFrameSize = config_.EnableDatagrams ? maxDatagramFrameSize : noByteCount,
            .EnableResetStreamAt = config_.EnableStreamResetPartialDelivery};
}

// MARK: the server's transport parameters

Result<> Connection::checkTransportParameters(const TransportParameters& p) const {
    if (logger_.Debug()) logger_.Debugf("Processed Transport Parameters: {}", p.String());
    auto refuse = [](std::string text) {
        return fail(transportError(TransportErrorCode::TRANSPORT_PARAMETER_ERROR, std::move(text)));
    };
    auto unexpected = [&](const char* name, const ConnectionID& expected, const ConnectionID& received) {
        return refuse(fmt::format("expected {} to equal {}, is {}", name, expected.String(), received.String()));
    };
    // The IDs in packet headers were exchanged before there were keys that prove who sent them.
    // The server repeats them inside the handshake, and a difference shows that the two sides have
    // not seen the same packets.
    if (p.InitialSourceConnectionID != handshakeDestConnID_)
        return unexpected("initial_source_connection_id", handshakeDestConnID_, p.InitialSourceConnectionID);
    // This stays the ID of our very first packet. If we first sent to A, a Retry moved us to B and
    // the server then chose C, it has to report C above, A here and B as the retry ID below.
    if (p.OriginalDestinationConnectionID != origDestConnID_)
        return unexpected("original_destination_connection_id", origDestConnID_, p.OriginalDestinationConnectionID);
    // The retry ID must be there exactly if we followed a Retry; one without the other is an error
    // in both directions.
    if (!retrySrcConnID_) {
        if (!p.RetrySourceConnectionID) return {};
        return refuse("received retry_source_connection_id, although no Retry was performed");
    }
    if (!p.RetrySourceConnectionID) return refuse("missing retry_source_connection_id");
    if (*p.RetrySourceConnectionID != *retrySrcConnID_)
        return unexpected("retry_source_connection_id", *retrySrcConnID_, *p.RetrySourceConnectionID);
    return {};
}

/// The limits of an earlier connection, which early data keeps to.
void Connection::restoreTransportParameters(TransportParameters parameters) {
    if (logger_.Debug()) logger_.Debugf("Restoring Transport Parameters: {}", parameters.String());
    record(trace::ParametersSet{.Restore = true, .SentByPeer = true, .Parameters = parameters});
    // Two later readers need these: newFlowController takes the first send windows of streams from
    // them, and handleTransportParameters compares the server's real limits with them.
    peerParams_ = std::move(parameters);
    closeOnFailure(connIDGenerator_.SetMaxActiveConnIDs(peerParams_->ActiveConnectionIDLimit));
    connFlowController_.UpdateSendWindow(peerParams_->InitialMaxData);
    streams_.HandleTransportParameters(*peerParams_);
    // Set last, when the limits that early data keeps to are in force.
    earlyDataReady_ = true;
}

// Checks and stores, but applies nothing. That waits for applyTransportParameters, because the
// parameters are not authenticated until the handshake is complete.
Result<> Connection::handleTransportParameters(TransportParameters parameters) {
    record(trace::ParametersSet{.SentByPeer = true, .Parameters = parameters});
    if (auto valid = checkTransportParameters(parameters); !valid) return valid;
    // Used early data implies that restoreTransportParameters has filled peerParams_, so it may be
    // dereferenced, and it must be read before the next assignment overwrites it. The server may
    // raise the remembered limits but not lower them, since data already sent relied on them.
    if (cryptoSetup_->ConnectionState().Used0RTT && !parameters.KeepsLimitsOf(*peerParams_))
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION,
                                   "server sent reduced limits after accepting 0-RTT data"));
    peerParams_ = std::move(parameters);
    return {};
}

// Expects peerParams_ to be set; handleHandshakeComplete calls it at the end of the handshake. A
// step that fails marks the connection for closing, yet the steps after it still run, and the
// first error is the one that stays.
void Connection::applyTransportParameters() {
    const TransportParameters& p = *peerParams_;
    idleTimeout_ = config_.MaxIdleTimeout;
    // Zero means that the server sets no idle timeout, so ours stands. Otherwise the shorter one
    // counts: 30 s here and 10 s there give 10 s, and the line below then keeps the keep-alive
    // interval to 5 s at most, well before the timeout.
    if (p.MaxIdleTimeout > 0s) idleTimeout_ = std::min(idleTimeout_, p.MaxIdleTimeout);
    keepAliveInterval_ = std::min(config_.KeepAlivePeriod, idleTimeout_ / 2);
    streams_.HandleTransportParameters(p);
    frameParser_.SetAckDelayExponent(p.AckDelayExponent);
    connFlowController_.UpdateSendWindow(p.InitialMaxData);
    rttStats_.SetMaxAckDelay(p.MaxAckDelay);
    closeOnFailure(connIDGenerator_.SetMaxActiveConnIDs(p.ActiveConnectionIDLimit));
    if (p.StatelessResetToken) connIDManager_.SetStatelessResetToken(*p.StatelessResetToken);
    if (p.PreferredAddress)
        closeOnFailure(connIDManager_.AddPreferredAddress(p.PreferredAddress->ConnectionID,
                                                          p.PreferredAddress->StatelessResetToken));
    // A server that takes less than our usual size must not be sent more.
    const ByteCount largest = std::min(p.MaxUDPPayloadSize, maxPacketBufferSize);
    // With a usual size of 1280 and a server that takes 1200, both the starting size and the upper
    // end are 1200. The discoverer is only made here; handleHandshakeConfirmed starts it.
    mtuDiscoverer_.emplace(rttStats_, std::min<ByteCount>(config_.InitialPacketSize, largest), largest,
                           recorder_.get());
}

StreamFlowController Connection::newFlowController(StreamID id) {
    // Without parameters, remembered or received, a stream starts with no right to send.
    ByteCount sendWindow = 0;
    if (peerParams_) {
        // The lowest bit of a stream ID is 0 if the client opened the stream, and the next bit is
        // 1 if it is unidirectional. The server names its limits from its own side, so our streams
        // are remote ones to it: ID 4 (binary 100) gets BidiRemote, ID 1 gets BidiLocal and ID 2
        // gets Uni.
        const bool isUnidirectional = id & 2, isOurs = !(id & 1);
        sendWindow = isUnidirectional ? peerParams_->InitialMaxStreamDataUni
                     : isOurs         ? peerParams_->InitialMaxStreamDataBidiRemote
                                      : peerParams_->InitialMaxStreamDataBidiLocal;
    }
    return StreamFlowController(id, connFlowController_, static_cast<ByteCount>(config_.InitialStreamReceiveWindow),
                                static_cast<ByteCount>(config_.MaxStreamReceiveWindow), sendWindow, rttStats_, logger_);
}

// MARK: for the application

quic::ConnectionState Connection::ConnectionState() const {
    quic::ConnectionState state{
        .TLS = TLS(), .Used0RTT = cryptoSetup_->ConnectionState().Used0RTT, .Version = version_};
    state.SupportsDatagrams.Local = config_.EnableDatagrams;
    state.SupportsStreamResetPartialDelivery.Local = config_.EnableStreamResetPartialDelivery;
    // Remembered parameters count as well, so before the handshake is complete this may tell what
    // the server supported the last time.
    if (peerParams_) {
        state.SupportsDatagrams.Remote = peerParams_->MaxDatagramFrameSize > 0;
        state.SupportsStreamResetPartialDelivery.Remote = peerParams_->EnableResetStreamAt;
    }
    return state;
}

Result<> Connection::SendDatagram(ByteView payload) {
    // What a packet surely has room for, whatever the length of its connection ID and its number.
    constexpr ByteCount longestHeaderAndTag = 1 + maxConnectionIDLen + aeadOverhead, longestNumber = 4, frameHeader = 3;
    if (error_) return fail(*error_);
    if (!peerParams_ || peerParams_->MaxDatagramFrameSize <= 0) return fail("datagram support disabled");
    DatagramFrame frame{.DataLenPresent = true, .Data = Bytes(payload.begin(), payload.end())};
    // The header is reckoned with the longest possible ID, and the bytes that the current ID
    // leaves unused can hold the packet number and the frame header. If 7 or more are unused,
    // nothing more comes off; if 4 are unused, 4 - 4 - 3 = -3 takes another 3 bytes away.
    const ByteCount unusedID = maxConnectionIDLen - connIDManager_.Get().Len();
    const ByteCount room =
        maxPacketSize() - longestHeaderAndTag + std::min<ByteCount>(0, unusedID - longestNumber - frameHeader);
    // A DATAGRAM frame can't be split over packets, so it has to fit both our packet and the
    // server's limit for a frame. The error carries the result, which tells the caller what size
    // would do.
    const ByteCount largest = std::min(room, frame.MaxDataLen(peerParams_->MaxDatagramFrameSize));
    if (static_cast<ByteCount>(payload.size()) > largest)
        return fail(platform::Error::with(DatagramTooLargeError{largest}, "DATAGRAM frame too large"));
    return datagramQueue_.Add(std::move(frame));
}

Result<std::optional<Bytes>> Connection::ReceiveDatagram() {
    if (!config_.EnableDatagrams) return fail("datagram support disabled");
    // Datagrams that came before the end are still handed out; the error shows once the queue
    // gives nothing more.
    auto datagram = datagramQueue_.Receive();
    if (!datagram && error_) return fail(*error_);
    return datagram;
}

// MARK: time

Time Connection::idleTimeoutStart() const {
    // handleUnpacked sets the second time back to noTime, so after a packet has arrived its
    // arrival counts, until the sending side notes a later time.
    return std::max(lastPacketReceivedTime_, firstAckElicitingPacketAfterIdleSentTime_);
}

Time Connection::nextIdleTimeoutTime() const {
    // Three probe timeouts are the least, or else a short idle timeout on a slow path would end
    // the connection before lost packets could be repeated. With 1 s agreed and a probe timeout of
    // 500 ms, it is 1.5 s.
    return idleTimeoutStart() + std::max(idleTimeout_, 3 * rttStats_.PTO(true));
}

Time Connection::nextKeepAliveTime() const {
    // There is one PING for each spell of silence: onTimer sets the flag and handleUnpacked clears
    // it. A server that is gone therefore still runs into the idle timeout.
    if (config_.KeepAlivePeriod == 0s || keepAlivePingSent_) return noTime;
    return lastPacketReceivedTime_ + std::max(keepAliveInterval_, 3 * rttStats_.PTO(true) / 2);
}

void Connection::onTimer(Time now) {
    if (error_) return;
    // The owner may call for some other reason, so each deadline is compared with `now` and not
    // taken as due.
    if (const Time timeout = sentPacketHandler_.GetLossDetectionTimeout(); isSet(timeout) && timeout <= now)
        closeOnFailure(sentPacketHandler_.OnLossDetectionTimeout(now));
    connIDGenerator_.RemoveRetiredConnIDs(now);

    // One of these branches runs at most. If a keep-alive is due, the timeouts are not looked at
    // in this turn, but the flag set below makes nextKeepAliveTime unset, so the next turn gets to
    // them.
    if (const Time keepAlive = nextKeepAliveTime(); isSet(keepAlive) && keepAlive <= now) {
        logger_.Debugf("Sending a keep-alive PING to keep the connection alive.");
        framer_.QueueControlFrame(PingFrame{});
        keepAlivePingSent_ = true;
    } else if (!handshakeComplete_ && now - creationTime_ >= 2 * config_.HandshakeIdleTimeout) {
        // The handshake has two limits, one in all and one for silence. With HandshakeIdleTimeout
        // at 5 s, a server that keeps talking without finishing is given up after 10 s, and a
        // silent one after 5 s by the branch below.
        destroy(HandshakeTimeoutError);
    } else if (now >=
               (handshakeComplete_ ? nextIdleTimeoutTime() : idleTimeoutStart() + config_.HandshakeIdleTimeout)) {
        destroy(IdleTimeoutError);
    }
}

Time Connection::nextDeadline(bool socketIsFull) const {
    // An unset `b` means no deadline, not a very early one. `a` has to be set.
    auto earlier = [](Time a, Time b) { return isSet(b) ? std::min(a, b) : a; };
    Time deadline;
    // This follows the checks in onTimer, so that the owner wakes when one of them is due.
    // idleTimeout_ is set when the handshake completes, so until then the handshake's limits stand
    // in for it.
    if (!handshakeComplete_)
        deadline = std::min(creationTime_ + 2 * config_.HandshakeIdleTimeout,
                            idleTimeoutStart() + config_.HandshakeIdleTimeout);
    else if (blocked_ == Blocked::No && !socketIsFull && isSet(nextKeepAliveTime()))
        deadline = nextKeepAliveTime();
    else
        deadline = nextIdleTimeoutTime();
    // Nothing can leave in these states. Deadlines that are met by sending would wake the owner
    // again and again to no effect.
    if (blocked_ == Blocked::Hard || socketIsFull) return deadline;
    deadline = earlier(deadline, receivedPacketHandler_.GetAlarmTimeout());
    deadline = earlier(deadline, sentPacketHandler_.GetLossDetectionTimeout());
    // With the congestion window full, waiting for the pacer doesn't help; an acknowledgement or a
    // detected loss does. So the pacing deadline is left out and the loss deadline stays.
    return blocked_ == Blocked::CongestionLimited ? deadline : earlier(deadline, pacingDeadline_);
}

// MARK: the end

void Connection::close(const platform::Error& error, bool immediate) {
    // A next attempt may fail before it begins.
    if (error_ && !error_->as<CloseForRecreating>()) return;
    // The end is only noted here. Streams, registry and server hear of it in `finish`, so this may
    // be called from deep inside the handling of a frame.
    error_ = error;
    closeImmediately_ = immediate;
}

void Connection::CloseWithError(ApplicationErrorCode code, const std::string& reason) {
    closeLocal(asError(ApplicationError{.ErrorCode = code, .ErrorMessage = reason}));
}

std::optional<OutgoingDatagram> Connection::finish() {
    cryptoSetup_->Close();
    if (closeImmediately_)
        logger_.Errorf("Destroying connection{}: {}", isTimeout(*error_) ? "" : " with error", error_->text());
    else
        logger_.Errorf("Closing connection with error: {}", error_->text());
    // A closing packet can name a transport or an application error and nothing else, so other
    // failures become INTERNAL_ERROR. Those that close at once are not sent and keep their type,
    // by which a timeout can still be told from a reset.
    if (!error_->as<ApplicationError>() && !error_->as<TransportError>() && !closeImmediately_)
        error_ = transportError(TransportErrorCode::INTERNAL_ERROR, error_->text());
    // This comes after the conversion, so that the streams report the same error as the goodbye.
    streams_.CloseWithError(*error_);
    recordClosed();

    const auto* transport = error_->as<TransportError>();
    const auto* application = error_->as<ApplicationError>();
    const bool isRemote = transport ? transport->Remote : application && application->Remote;
    std::optional<OutgoingDatagram> goodbye;
    // If no packet has left, the server knows nothing of the connection and needs no goodbye.
    // After a remote close the other branch runs, but also without one, since the server has ended
    // the connection itself.
    if (!isRemote && (closeImmediately_ || !sentFirstPacket_)) {
        connIDGenerator_.RemoveAll();
    } else {
        if (!isRemote) goodbye = packConnectionClose();
        // Late packets from the server may still come in for a while, so the IDs are not simply
        // removed but handed over as closed, for three probe timeouts.
        connIDGenerator_.ReplaceWithClosed(goodbye ? ByteView(goodbye->data) : ByteView(), 3 * rttStats_.PTO(false));
    }
    connIDManager_.Close();
    if (recorder_ && !error_->as<CloseForRecreating>()) recorder_->Close(); // or else the next attempt goes on
    logger_.Infof("Connection {} closed.", origDestConnID_.String());
    return goodbye;
}

} // namespace engine::quic
