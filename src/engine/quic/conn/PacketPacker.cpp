/*
 * Works in two steps: first plans are made and filled, then they are written. planFor picks the
 * keys, fills in the header and looks up the next packet number without taking it; the fill
 * methods gather frames while Contents.length keeps count of their bytes. write checks the sum of
 * the planned sizes and pads, and append serializes, seals and only then takes the number. A plan
 * that stays empty can thus be dropped without a trace in the number sequence, but no other packet
 * of its level may be numbered between planning and writing.
 */
#include "engine/quic/conn/PacketPacker.h"

namespace engine::quic {

namespace {

constexpr ByteCount minCoalescedPacketSize = 128;     // less room is not worth another packet
constexpr ByteCount minRetransmissionRoom = 128;      // nor a lost frame
constexpr int maxNonAckElicitingAcks = 19;            // then the peer has to acknowledge one
constexpr ByteCount overhead = Sealer::Overhead();

void add(PacketContents& contents, SentFrame frame) {
    // The length has to grow with every frame: the room that is left, the header's length field
    // and the check in appendPayload all rest on it.
    contents.length += Length(frame.frame);
    contents.frames.push_back(std::move(frame));
}

/// Header protection needs a sample, 4 bytes behind the start of the packet number.
ByteCount samplePadding(const PackedPacket& packet) {
    // A lone PING with a packet number of 2 bytes gets 4 - 2 - 1 = 1 byte of padding. From 3 bytes
    // of payload on, there is none. The sample itself can then reach into the tag.
    return std::max<ByteCount>(0, 4 - packet.Header.PacketNumberLen - packet.Contents.length);
}

} // namespace

bool PacketContents::isAckEliciting() const {
    return !streamFrames.empty() ||
           std::any_of(frames.begin(), frames.end(), [](const SentFrame& f) { return quic::isAckEliciting(f.frame); });
}

// MARK: planning

ByteCount PacketPacker::Plan::headerLength() const {
    const ExtendedHeader& header = packet.Header;
    // A short header is the flags byte, the destination ID and the number, so 11 bytes for an ID
    // of 8 and a number of 2. It has no length field for the ID.
    if (packet.EncryptionLevel == EncryptionLevel::OneRTT)
        return 1 + header.DestConnectionID.Len() + header.PacketNumberLen;
    return header.GetLength();
}

ByteCount PacketPacker::Plan::packetLength() const {
    return headerLength() + packet.Contents.length + samplePadding(packet) + overhead;
}

Result<PacketPacker::Plan> PacketPacker::planFor(EncryptionLevel level) {
    Plan plan{.packet = {.EncryptionLevel = level}};
    auto useSealer = [&](auto sealer) -> Result<> {
        // Missing keys are a normal state of the handshake and leave the sealer null, for the
        // caller to skip the level or to fail. Any other error is passed on.
        if (sealer)
            plan.sealer = *sealer;
        else if (!sealer.error().is(ErrKeysNotYetAvailable) && !sealer.error().is(ErrKeysDropped))
            return fail(sealer.error());
        return {};
    };
    ExtendedHeader& header = plan.packet.Header;
    Result<> found;
    switch (level) {
    case EncryptionLevel::Initial:
        found = useSealer(sources_.cryptoSetup.GetInitialSealer());
        header.Type = PacketType::Initial;
        header.Token = token_;
        break;
    case EncryptionLevel::Handshake:
        found = useSealer(sources_.cryptoSetup.GetHandshakeSealer());
        header.Type = PacketType::Handshake;
        break;
    case EncryptionLevel::OneRTT: found = useSealer(sources_.cryptoSetup.Get1RTTSealer()); break;
    case EncryptionLevel::ZeroRTT:
        found = useSealer(sources_.cryptoSetup.Get0RTTSealer());
        header.Type = PacketType::ZeroRTT;
        break;
    }
    if (!found) return fail(found.error());
    // Without keys, the header stays unfinished and no number is looked up.
    if (!plan.sealer) return plan;
    header.Version = sources_.cryptoSetup.Version();
    header.SrcConnectionID = sources_.srcConnID;
    header.DestConnectionID = sources_.connIDManager.Get();
    // Only peeked at. append takes the number and fails if it is a different one by then.
    const auto next = sources_.sentPacketHandler.PeekPacketNumber(level);
    header.PacketNumber = next.Number;
    header.PacketNumberLen = next.Length;
    return plan;
}

/// Adds the ACK that is due, shortened to fit, and returns its length.
ByteCount PacketPacker::addAck(PacketContents& contents, EncryptionLevel level, ByteCount maxPayload, bool onlyIfQueued,
                               Time now) {
    const AckFrame* due = sources_.receivedPacketHandler.GetAckFrame(level, now, onlyIfQueued);
    if (!due) return 0;
    contents.ack = *due;
    // Works on the copy, so the handler's frame keeps the ranges that are cut off here.
    contents.ack->AckRanges.resize(due->NumEncodableAckRanges(maxPayload));
    const ByteCount length = Length(*contents.ack);
    contents.length += length;
    return length;
}

void PacketPacker::fillCryptoPacket(Plan& plan, ByteCount maxSize, bool addPingIfEmpty, bool onlyAck, Time now) {
    const EncryptionLevel level = plan.packet.EncryptionLevel;
    PacketContents& contents = plan.packet.Contents;
    // What remains for frames once header and tag are paid for; the ACK comes out of it first.
    ByteCount room = maxSize - plan.headerLength() - overhead;
    CryptoStream& stream = sources_.cryptoStreams.at(level);
    RetransmissionQueue& lost = sources_.retransmissionQueue;
    const bool hasData = !onlyAck && (stream.HasData() || lost.HasData(level));

    // With data to send, an ACK goes along even if it isn't due yet; without, only one that is
    // queued.
    room -= addAck(contents, level, room, !hasData, now);
    if (!hasData) {
        if (addPingIfEmpty) add(contents, {PingFrame{}}); // an ACK alone asks for no answer
        return;
    }
    // What was lost goes without company, so that it gets through soon.
    const bool retransmit = lost.HasData(level);
    // A limit for contents.length, which already includes the ACK. With room for 1000 bytes and an
    // ACK of 20, room is now 980 and the limit 1000 again.
    const ByteCount end = contents.length + room;
    for (;;) {
        std::optional<Frame> frame;
        if (retransmit)
            frame = lost.GetFrame(level, end - contents.length);
        else
            frame = stream.PopCryptoFrame(end - contents.length);
        // Either the source has run dry or its next frame doesn't fit. Both end the packet.
        if (!frame) return;
        // New data gets the handler of the retransmission queue as well, so that its loss is
        // reported to the queue for this level.
        add(contents, {std::move(*frame), &lost.AckHandler(level)});
    }
}

void PacketPacker::fillAppDataPacket(Plan& plan, ByteCount maxSize, bool onlyAck, Time now) {
    PacketContents& contents = plan.packet.Contents;
    const bool allowAck = plan.packet.EncryptionLevel == EncryptionLevel::OneRTT; // a server has sent nothing before
    composeNextPacket(contents, maxSize - plan.headerLength() - overhead, onlyAck, allowAck, now);
    if (contents.isEmpty()) return;
    // Counts packets with nothing but an ACK, across calls. Such packets are not acknowledged
    // themselves, so after 19 in a row the twentieth gets a PING, and the count starts again. Any
    // other frame resets it, too.
    if (!contents.frames.empty() || !contents.streamFrames.empty()) {
        numNonAckElicitingAcks_ = 0;
    } else if (++numNonAckElicitingAcks_ > maxNonAckElicitingAcks) {
        add(contents, {PingFrame{}});
        numNonAckElicitingAcks_ = 0;
    }
}

/// One per packet. What doesn't fit into an empty packet never will.
void PacketPacker::addDatagram(PacketContents& contents, ByteCount maxPayload) {
    const DatagramFrame* datagram = sources_.datagramQueue.Peek();
    if (!datagram) return;
    // Compares with what the ACK has left. If the datagram fails only beside an ACK, it stays at
    // the head of the queue for a later packet; without an ACK, it is given up.
    if (Length(*datagram) <= maxPayload - contents.length)
        add(contents, {*datagram});
    else if (contents.ack)
        return;
    // Comes after the copy above, because `datagram` points into the queue.
    sources_.datagramQueue.Pop();
}

void PacketPacker::composeNextPacket(PacketContents& contents, ByteCount maxPayload, bool onlyAck, bool allowAck,
                                     Time now) {
    constexpr EncryptionLevel level = EncryptionLevel::OneRTT;
    RetransmissionQueue& lost = sources_.retransmissionQueue;
    // Settled before the ACK is added, since it decides whether one that isn't due may ride along.
    // A waiting datagram doesn't count as data here.
    const bool hasData = !onlyAck && (sources_.framer.HasData() || lost.HasData(level));
    if (allowAck) addAck(contents, level, maxPayload, !hasData, now);
    if (!onlyAck) addDatagram(contents, maxPayload);
    if (!hasData) return;

    // Lost frames go before new ones. Below 128 bytes of room they wait for the next packet, while
    // the framer may still use the rest.
    while (lost.HasData(level) && maxPayload - contents.length >= minRetransmissionRoom) {
        auto frame = lost.GetFrame(level, maxPayload - contents.length);
        if (!frame) break;
        add(contents, {std::move(*frame), &lost.AckHandler(level)});
    }
    if (!sources_.framer.HasData()) return;
    // Marks where the framer's frames begin. A datagram in front of them keeps its missing handler
    // and is not sent again when lost.
    const std::size_t before = contents.frames.size();
    contents.length +=
        sources_.framer.Append(contents.frames, contents.streamFrames, maxPayload - contents.length, now);
    for (std::size_t i = before; i < contents.frames.size(); ++i) {
        SentFrame& added = contents.frames[i];
        const bool isPathFrame = std::holds_alternative<PathChallengeFrame>(added.frame) ||
                                 std::holds_alternative<PathResponseFrame>(added.frame);
        // Frames that bring a handler keep it. Path frames get none, so the retransmission queue
        // doesn't hear of their loss.
        if (!added.handler && !isPathFrame) added.handler = &lost.AckHandler(level);
    }
}

// MARK: datagrams

PacketPacker::Packed PacketPacker::PackCoalescedPacket(bool onlyAck, ByteCount maxPacketSize, Time now) {
    std::vector<Plan> plans;
    ByteCount size = 0;
    for (EncryptionLevel level : {EncryptionLevel::Initial, EncryptionLevel::Handshake, EncryptionLevel::OneRTT}) {
        // With onlyAck, the first packet that has something ends the search, and ACKs of later
        // levels wait for another call. Otherwise a further level is tried while more than 128
        // bytes remain: of 1252, up to a size of 1123.
        if (onlyAck ? size > 0 : size >= maxPacketSize - minCoalescedPacketSize) break;
        auto plan = planFor(level);
        if (!plan) return fail(plan.error());
        // 0-RTT stands in only while there are no 1-RTT keys, so a datagram holds one of the two
        // at the most.
        if (!plan->sealer && level == EncryptionLevel::OneRTT && !onlyAck) plan = planFor(EncryptionLevel::ZeroRTT);
        if (!plan) return fail(plan.error());
        if (!plan->sealer) continue;
        if (level == EncryptionLevel::OneRTT)
            fillAppDataPacket(*plan, maxPacketSize - size, onlyAck, now);
        else
            fillCryptoPacket(*plan, maxPacketSize - size, false, onlyAck, now);
        if (plan->isEmpty()) continue;
        // Measured only after filling, so that the next level gets exactly the room that is left.
        size += plan->packetLength();
        plans.push_back(std::move(*plan));
    }
    return write(std::move(plans), maxPacketSize);
}

PacketPacker::Packed PacketPacker::packShortHeader(bool onlyAck, ByteCount maxPacketSize, Time now) {
    auto plan = planFor(EncryptionLevel::OneRTT);
    if (!plan) return fail(plan.error());
    if (!plan->sealer) return fail(ErrKeysNotYetAvailable);
    fillAppDataPacket(*plan, maxPacketSize, onlyAck, now);
    std::vector<Plan> plans;
    if (!plan->isEmpty()) plans.push_back(std::move(*plan));
    return write(std::move(plans), maxPacketSize);
}

PacketPacker::Packed PacketPacker::PackPTOProbePacket(EncryptionLevel level, ByteCount maxPacketSize,
                                                      bool addPingIfEmpty, Time now) {
    auto plan = planFor(level);
    if (!plan) return fail(plan.error());
    if (!plan->sealer) return fail(ErrKeysDropped);
    if (level == EncryptionLevel::OneRTT) {
        fillAppDataPacket(*plan, maxPacketSize, false, now);
        // The packet may hold just an ACK, which the peer need not answer, and a probe is of use
        // only if it gets an answer. The counter starts again because the PING does the job of the
        // one in fillAppDataPacket.
        if (addPingIfEmpty && !plan->packet.Contents.isAckEliciting()) {
            add(plan->packet.Contents, {PingFrame{}});
            numNonAckElicitingAcks_ = 0;
        }
    } else {
        fillCryptoPacket(*plan, maxPacketSize, addPingIfEmpty, false, now);
    }
    std::vector<Plan> plans;
    if (!plan->isEmpty()) plans.push_back(std::move(*plan));
    return write(std::move(plans), maxPacketSize);
}

PacketPacker::Packed PacketPacker::PackMTUProbePacket(SentFrame ping, ByteCount size) {
    auto packed = packOfSize(size, {std::move(ping)});
    // packOfSize either fails or returns a datagram with one packet, so both the optional and
    // Packets[0] are there.
    if (packed) (*packed)->Packets[0].IsPathMTUProbePacket = true;
    return packed;
}

PacketPacker::Packed PacketPacker::PackPathProbePacket(const ConnectionID& destination, std::vector<SentFrame> frames) {
    auto packed = packOfSize(minMaxUDPPayloadSize, std::move(frames), destination);
    if (packed) (*packed)->Packets[0].IsPathProbePacket = true;
    return packed;
}

PacketPacker::Packed PacketPacker::packOfSize(ByteCount size, std::vector<SentFrame> frames,
                                              std::optional<ConnectionID> destination) {
    auto plan = planFor(EncryptionLevel::OneRTT);
    if (!plan) return fail(plan.error());
    if (!plan->sealer) return fail(ErrKeysNotYetAvailable);
    // Has to happen before the size is taken, as the length of the ID is part of the header's.
    if (destination) plan->packet.Header.DestConnectionID = *destination;
    for (SentFrame& frame : frames) add(plan->packet.Contents, std::move(frame));
    // `size` must have room for the frames. For a PING at 1326 bytes, with a header of 11 and a
    // tag of 16, packetLength gives 29, one byte of sample padding included. That leaves 1297
    // here, and append adds the one byte itself.
    const ByteCount padding = size - plan->packetLength();
    PackedDatagram datagram;
    if (auto written = append(datagram, std::move(*plan), padding); !written) return fail(written.error());
    return datagram;
}

PacketPacker::Packed PacketPacker::PackConnectionClose(const TransportError& error, ByteCount maxPacketSize) {
    return packClose({.ErrorCode = static_cast<std::uint64_t>(error.ErrorCode),
                      .FrameType = error.FrameType,
                      .ReasonPhrase = isCryptoError(error.ErrorCode) ? "" : error.ErrorMessage},
                     maxPacketSize);
}

PacketPacker::Packed PacketPacker::PackApplicationClose(const ApplicationError& error, ByteCount maxPacketSize) {
    return packClose({.IsApplicationError = true, .ErrorCode = error.ErrorCode, .ReasonPhrase = error.ErrorMessage},
                     maxPacketSize);
}

PacketPacker::Packed PacketPacker::packClose(ConnectionCloseFrame close, ByteCount maxPacketSize) {
    // Plans all packets anew in each round, which is possible because planning takes no numbers.
    // Ends when they fit or when no packet has a reason left to shorten.
    for (;;) {
        std::vector<Plan> plans;
        ByteCount size = 0, reasons = 0;
        for (EncryptionLevel level : {EncryptionLevel::Initial, EncryptionLevel::Handshake, EncryptionLevel::ZeroRTT,
                                      EncryptionLevel::OneRTT}) {
            auto plan = planFor(level);
            if (!plan) return fail(plan.error());
            if (!plan->sealer) continue;
            ConnectionCloseFrame frame = close;
            // Initial and Handshake packets carry only the general code, without the application's
            // own code and reason.
            if (close.IsApplicationError && level <= EncryptionLevel::Handshake) // others may read these packets
                frame = {.ErrorCode = static_cast<std::uint64_t>(TransportErrorCode::APPLICATION_ERROR)};
            reasons += !frame.ReasonPhrase.empty();
            add(plan->packet.Contents, {std::move(frame)});
            size += plan->packetLength();
            plans.push_back(std::move(*plan));
        }
        if (size <= maxPacketSize || reasons == 0) return write(std::move(plans), maxPacketSize);
        // Spreads the excess over the packets that carry the reason, rounded up. At 1300 bytes
        // with 1252 allowed and two reasons, each loses (48 + 1) / 2 = 24 bytes. Rounding down
        // could leave a remainder that never shrinks.
        const auto excess = static_cast<std::size_t>((size - maxPacketSize + reasons - 1) / reasons);
        close.ReasonPhrase.resize(close.ReasonPhrase.size() - std::min(excess, close.ReasonPhrase.size()));
    }
}

// MARK: writing

PacketPacker::Packed PacketPacker::write(std::vector<Plan> plans, ByteCount maxPacketSize) {
    if (plans.empty()) return std::nullopt;
    ByteCount size = 0;
    // All sizes are needed before the first packet is written, because the padding goes into the
    // Initial packet, which comes first.
    for (const Plan& plan : plans) size += plan.packetLength();
    if (size > maxPacketSize)
        return fail(
            fmt::format("PacketPacker BUG: packet too large ({} bytes, allowed {} bytes)", size, maxPacketSize));
    PackedDatagram datagram;
    datagram.Data.reserve(static_cast<std::size_t>(maxPacketSize));
    for (Plan& plan : plans) {
        // A server only takes Initial packets in full datagrams.
        const ByteCount padding = plan.packet.EncryptionLevel == EncryptionLevel::Initial ? maxPacketSize - size : 0;
        if (auto written = append(datagram, std::move(plan), padding); !written) return fail(written.error());
    }
    return datagram;
}

Result<> PacketPacker::append(PackedDatagram& datagram, Plan plan, ByteCount padding) {
    PackedPacket& packet = plan.packet;
    ExtendedHeader& header = packet.Header;
    // The caller's padding excludes this part, which packetLength has already counted.
    padding += samplePadding(packet);
    Bytes& data = datagram.Data;
    const std::size_t start = data.size();
    if (packet.EncryptionLevel == EncryptionLevel::OneRTT) {
        // Asked for at writing time, so that a plan dropped for being empty has no effect on the
        // keys.
        packet.KeyPhase = sources_.cryptoSetup.Get1RTTSealer().value()->KeyPhase(); // may begin a key update
        AppendShortHeader(data, header.DestConnectionID, header.PacketNumber, header.PacketNumberLen, packet.KeyPhase);
    } else {
        // Covers everything from the packet number to the end of the tag, so the padding must be
        // final by now.
        header.Length = header.PacketNumberLen + packet.Contents.length + padding + overhead;
        if (auto written = header.Append(data); !written) return written;
    }
    const std::size_t payloadStart = data.size(), numberStart = payloadStart - header.PacketNumberLen;
    if (auto written = appendPayload(data, packet.Contents, padding); !written) return written;

    data.resize(data.size() + overhead);
    // Taken after the last resize, which may move the buffer and would leave earlier views
    // dangling.
    const MutableBytes bytes(data);
    // Seals with the header still in the clear as associated data. Header protection has to
    // follow, since its sample is taken from the sealed bytes.
    plan.sealer->Seal(bytes.subspan(payloadStart), header.PacketNumber, bytes.subspan(start, payloadStart - start));
    plan.sealer->EncryptHeader(bytes.subspan(numberStart + 4, 16), bytes[start],
                               bytes.subspan(numberStart, header.PacketNumberLen));
    const PacketNumber popped = sources_.sentPacketHandler.PopPacketNumber(packet.EncryptionLevel);
    if (popped != header.PacketNumber)
        return fail(fmt::format("packetPacker BUG: Peeked and Popped packet numbers do not match: expected {}, got {}",
                                header.PacketNumber, popped));
    packet.Length = static_cast<ByteCount>(data.size() - start);
    datagram.Packets.push_back(std::move(packet));
    return {};
}

Result<> PacketPacker::appendPayload(Bytes& data, PacketContents& contents, ByteCount padding) {
    const std::size_t start = data.size();
    if (contents.ack)
        if (auto written = Append(data, *contents.ack); !written) return written;
    // Zero bytes are PADDING frames. They stand before the others, because a STREAM frame without
    // a length runs to the end of the packet and would swallow padding behind it.
    data.resize(data.size() + static_cast<std::size_t>(padding));
    // In random order, so that nobody comes to rely on ours.
    for (std::size_t left = contents.frames.size(); left > 1; --left)
        std::swap(contents.frames[left - 1],
                  contents.frames[static_cast<std::size_t>(rand_.Int31n(static_cast<std::int32_t>(left)))]);
    // Only the control frames were shuffled; STREAM frames keep the framer's order and come last.
    for (auto* frames : {&contents.frames, &contents.streamFrames})
        for (const SentFrame& frame : *frames)
            if (auto written = Append(data, frame.frame); !written) return written;
    const ByteCount length = static_cast<ByteCount>(data.size() - start) - padding;
    // A mismatch would contradict the length already written into a long header and the size that
    // write has approved.
    if (length == contents.length) return {};
    return fail(fmt::format("PacketPacker BUG: payload size inconsistent (expected {}, got {} bytes)", contents.length,
                            length));
}

} // namespace engine::quic
