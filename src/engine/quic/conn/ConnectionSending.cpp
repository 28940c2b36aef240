// What a connection sends next, and how it remembers it.

#include "engine/quic/conn/Connection.h"

namespace engine::quic {

namespace {

// Upper bound on one piece of post-handshake crypto data. packAny pops at most one such piece per
// call.
constexpr ByteCount maxPostHandshakeCryptoFrameSize = 1000;

} // namespace

// The send mode decides what packNext may build, and registerSent records it before the bytes
// leave. Both "nothing to send" and a failure come back as nullopt. A failure has also gone
// through closeLocal, while blocked_ and pacingDeadline_ tell the other reasons apart.
std::optional<OutgoingDatagram> Connection::nextDatagram(Time now) {
    // With an error set, no ordinary packet goes out any more; the closing packet is built by
    // packConnectionClose instead.
    if (error_) return std::nullopt;
    // Both fields are cleared on each call, because packNext sets them only in some modes and an
    // old value would otherwise pass for a current one.
    blocked_ = Blocked::No;
    pacingDeadline_ = noTime;
    const SendMode mode = sentPacketHandler_.SendMode(now);
    auto packed = packNext(mode, now);
    // packed has three states: an error, an empty optional, or a datagram. Only the error closes
    // the connection.
    if (!packed) closeLocal(packed.error());
    if (!packed || !*packed) return std::nullopt;
    // These are the two modes that packNext hands to packAckOnly.
    const bool isOnlyAck = mode == SendMode::Ack || mode == SendMode::PacingLimited;
    // Before the handshake is confirmed, acknowledgements alone say nothing about the path's marks.
    const bool probesECN = (*packed)->IsOnlyShortHeaderPacket() && (handshakeConfirmed_ || !isOnlyAck);
    auto datagram = registerSent(std::move(**packed), sentPacketHandler_.ECNMode(probesECN), now);
    if (datagram) return std::move(*datagram);
    closeLocal(datagram.error());
    return std::nullopt;
}

PacketPacker::Packed Connection::packNext(SendMode mode, Time now) {
    // This comes before the mode is looked at, so an overfull control frame queue ends the
    // connection even when nothing may be sent.
    if (framer_.QueuedTooManyControlFrames()) return fail(transportError(TransportErrorCode::INTERNAL_ERROR, ""));
    switch (mode) {
    case SendMode::None: blocked_ = Blocked::Hard; return std::nullopt;
    case SendMode::Ack: blocked_ = Blocked::CongestionLimited; return packAckOnly(now);
    // blocked_ stays No here; the wait is expressed by the deadline alone.
    case SendMode::PacingLimited:
        // A send time already past is raised to now, so the deadline never lies behind the
        // caller's clock.
        pacingDeadline_ = std::max(sentPacketHandler_.TimeUntilSend(), now);
        return packAckOnly(now);
    case SendMode::PTOInitial:
    case SendMode::PTOHandshake:
    case SendMode::PTOAppData: return packProbe(mode, now);
    case SendMode::Any: return packAny(now);
    }
    return fail(fmt::format("BUG: invalid send mode {}", static_cast<int>(mode)));
}

// Until the handshake is confirmed, acknowledgements may be owed at several encryption levels, so
// they can share one coalesced datagram. Afterwards a single packet is enough.
PacketPacker::Packed Connection::packAckOnly(Time now) {
    return handshakeConfirmed_ ? packer_->PackAckOnlyPacket(maxPacketSize(), now)
                               : packer_->PackCoalescedPacket(true, maxPacketSize(), now);
}

PacketPacker::Packed Connection::packProbe(SendMode mode, Time now) {
    const EncryptionLevel level = mode == SendMode::PTOInitial     ? EncryptionLevel::Initial
                                  : mode == SendMode::PTOHandshake ? EncryptionLevel::Handshake
                                                                   : EncryptionLevel::OneRTT;
    // What is still on the way may have been lost: the oldest packet's data goes out again.
    while (sentPacketHandler_.QueueProbePacket(level)) {
        auto packed = packer_->PackPTOProbePacket(level, maxPacketSize(), false, now);
        if (!packed || *packed) return packed;
    }
    // Nothing outstanding gave a packet. The flag is now true, and with it an empty result counts
    // as a bug, since a probe has to carry something.
    auto packed = packer_->PackPTOProbePacket(level, maxPacketSize(), true, now);
    if (packed && !*packed)
        return fail(fmt::format("connection BUG: couldn't pack {} probe packet: nothing", String(level)));
    return packed;
}

PacketPacker::Packed Connection::packAny(Time now) {
    // An MTU probe travels alone and returns early, so window updates and crypto data wait for the
    // next call. The discoverer must exist by the time the handshake is confirmed; before that,
    // maxPacketSize allows for its absence.
    if (handshakeConfirmed_ && mtuDiscoverer_->ShouldSendProbe(now)) {
        MtuDiscoverer::Probe probe = mtuDiscoverer_->GetPing(now);
        return packer_->PackMTUProbePacket(std::move(probe.ping), probe.size);
    }
    // The control frames are queued before the packer runs so that this very packet can carry
    // them. A limit of 0 means no update is due.
    if (const ByteCount limit = connFlowController_.GetWindowUpdate(now); limit > 0)
        framer_.QueueControlFrame(MaxDataFrame{limit});
    if (auto crypto = cryptoStreams_.oneRTTStream.PopCryptoFrame(maxPostHandshakeCryptoFrameSize))
        framer_.QueueControlFrame(std::move(*crypto));
    return handshakeConfirmed_ ? packer_->AppendPacket(maxPacketSize(), now)
                               : packer_->PackCoalescedPacket(false, maxPacketSize(), now);
}

Result<OutgoingDatagram> Connection::registerSent(PackedDatagram datagram, ECN ecn, Time now) {
    // Logging and tracing must come first: the loop below moves the frames out of the packets, and
    // the bytes are moved out at the end.
    logSent(datagram, ecn);
    recordSent(datagram, ecn);
    sentFirstPacket_ = true;
    for (PackedPacket& packet : datagram.Packets) {
        PacketContents& contents = packet.Contents;
        // Only the first ack-eliciting packet sets the time; later ones leave it until it is
        // cleared elsewhere. The check reads the contents, so it has to precede the moves below.
        if (!isSet(firstAckElicitingPacketAfterIdleSentTime_) && contents.isAckEliciting())
            firstAckElicitingPacketAfterIdleSentTime_ = now;
        // The sent packet handler takes one list, so stream frames are appended after the other
        // frames.
        std::move(contents.streamFrames.begin(), contents.streamFrames.end(), std::back_inserter(contents.frames));
        sentPacketHandler_.SentPacket(packet.Header.PacketNumber, ecn,
                                      {.SendTime = now,
                                       .Frames = std::move(contents.frames),
                                       .LargestAcked = contents.ack ? contents.ack->LargestAcked() : noPacketNumber,
                                       .Length = packet.Length,
                                       .EncryptionLevel = packet.EncryptionLevel,
                                       .IsPathMTUProbePacket = packet.IsPathMTUProbePacket,
                                       .IsPathProbePacket = packet.IsPathProbePacket});
        // The server has our Initial packets when it can read this one.
        if (packet.EncryptionLevel == EncryptionLevel::Handshake)
            if (auto dropped = dropEncryptionLevel(EncryptionLevel::Initial, now); !dropped)
                return fail(dropped.error());
    }
    // Counted once per datagram, however many packets were coalesced into it.
    connIDManager_.SentPacket();
    return OutgoingDatagram{std::move(datagram.Data), ecn};
}

// Without a discoverer the configured initial size applies.
ByteCount Connection::maxPacketSize() const {
    return mtuDiscoverer_ ? mtuDiscoverer_->CurrentSize() : config_.InitialPacketSize;
}

// error_ must already hold an application or a transport error. The packet is logged and traced
// but not given to sentPacketHandler_, so it is not tracked for loss like those in registerSent.
std::optional<OutgoingDatagram> Connection::packConnectionClose() {
    const auto* application = error_->as<ApplicationError>();
    auto packed = application ? packer_->PackApplicationClose(*application, maxPacketSize())
                              : packer_->PackConnectionClose(*error_->as<TransportError>(), maxPacketSize());
    // Failure to pack and having no keys both end in nullopt after a debug line.
    if (!packed || !*packed) {
        logger_.Debugf("Error sending CONNECTION_CLOSE: {}", packed ? "no keys" : packed.error().text());
        return std::nullopt;
    }
    const ECN ecn = sentPacketHandler_.ECNMode((*packed)->IsOnlyShortHeaderPacket());
    logSent(**packed, ecn);
    recordSent(**packed, ecn);
    return OutgoingDatagram{std::move((*packed)->Data), ecn};
}

// MARK: debug lines

void Connection::logSent(const PackedDatagram& datagram, ECN ecn) const {
    if (!logger_.Debug()) return;
    const std::string id = origDestConnID_.String();
    // Relies on the datagram holding at least one packet.
    const PackedPacket& first = datagram.Packets.front();
    // Counts packets that are not 1-RTT. Initial plus Handshake gives 2 and the coalesced line; a
    // lone 1-RTT packet gives 0 and the line that also shows its ECN mark.
    const auto longHeaders = std::count_if(datagram.Packets.begin(), datagram.Packets.end(), [](const auto& packet) {
        return packet.EncryptionLevel != EncryptionLevel::OneRTT;
    });
    if (longHeaders > 1)
        logger_.Debugf("-> Sending coalesced packet ({} parts, {} bytes) for connection {}", longHeaders,
                       datagram.Data.size(), id);
    else
        logger_.Debugf("-> Sending packet {} ({} bytes) for connection {}, {}{}", first.Header.PacketNumber,
                       datagram.Data.size(), id, String(first.EncryptionLevel),
                       longHeaders == 0 ? " (ECN: " + String(ecn) + ")" : "");
    for (const PackedPacket& packet : datagram.Packets) {
        const ExtendedHeader& header = packet.Header;
        if (packet.EncryptionLevel == EncryptionLevel::OneRTT)
            logShortHeader(header.DestConnectionID, header.PacketNumber, header.PacketNumberLen, packet.KeyPhase);
        else
            header.Log(logger_);
        if (packet.Contents.ack) LogFrame(logger_, *packet.Contents.ack, true);
        for (const auto* frames : {&packet.Contents.frames, &packet.Contents.streamFrames})
            for (const SentFrame& frame : *frames) LogFrame(logger_, frame.frame, true);
    }
}

void Connection::logShortHeader(const ConnectionID& destination, PacketNumber number, PacketNumberLen length,
                                KeyPhaseBit phase) const {
    // Doubled braces print as single literal ones.
    logger_.Debugf("\tShort Header{{DestConnectionID: {}, PacketNumber: {}, PacketNumberLen: {}, KeyPhase: {}}}",
                   destination.String(), number, length, String(phase));
}

} // namespace engine::quic
