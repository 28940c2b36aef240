/*
 * Plays a QUIC server step by step, so that a test decides which packets the client gets.
 * Receiving opens the packets of a datagram, notes their numbers and feeds handshake data to the
 * TLS side, whose output is stored by encryption level. Sending drains that output into packets,
 * or seals frames or raw payloads a test supplies. The spaces hold what both directions share:
 * numbers received, the next number to send and handshake bytes still to go. The client's first
 * long header packet must come first, as it creates the keys.
 */
#include "engine/quic/support/ScriptedServer.h"

#include <stdexcept>

namespace engine::quic {

namespace {

constexpr std::size_t messagePieceSize = 1000;
// Stands in for the clock wherever the keys ask for a time, so results do not depend on how fast a
// test runs.
constexpr Time someTime(std::chrono::hours(1));

/// The value, or an exception: the server is only asked for what it can do.
template <class T>
T valueOf(Result<T> result) {
    if (!result) throw std::runtime_error(result.error().text());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

} // namespace

// MARK: receiving

void ScriptedServer::begin(const Header& first) {
    // The Initial keys are derived from the id the client chose for its first packet. It also goes
    // into the parameters, where the client compares it with its own.
    originalDestConnID_ = first.DestConnectionID;
    TransportParameters parameters{.InitialMaxStreamDataBidiLocal = 100'000,
                                   .InitialMaxStreamDataBidiRemote = 100'000,
                                   .InitialMaxStreamDataUni = 100'000,
                                   .InitialMaxData = 1'000'000,
                                   .MaxUniStreamNum = 10,
                                   .MaxBidiStreamNum = 10,
                                   .OriginalDestinationConnectionID = originalDestConnID_,
                                   .InitialSourceConnectionID = connID};
    // Comes after the defaults and before the parameters are handed over, so a test can replace
    // any of them.
    adjustParameters(parameters);
    cryptoSetup_ = valueOf(CryptoSetup::NewCryptoSetupServer(
        {.destConnID = originalDestConnID_, .ourParams = parameters, .version = version, .allow0RTT = allow0RTT}, *tls,
        rtt_, Logger()));
    valueOf(cryptoSetup_->StartHandshake());
}

std::vector<ScriptedServer::ReceivedPacket> ScriptedServer::receive(const Bytes& datagram) {
    // Packets are decrypted in place. Working on a copy leaves the caller's datagram as it was, so
    // it can be delivered again.
    Bytes copy = datagram;
    std::vector<ReceivedPacket> packets;
    for (MutableBytes rest(copy); !rest.empty();) {
        std::optional<Header> header;
        // One datagram may hold several packets. A long header tells where its packet ends; a
        // short one has no length, so that packet takes all that is left.
        MutableBytes packet = rest;
        if (isLongHeader(rest[0])) {
            const auto parsed = valueOf(ParsePacket(rest));
            header = parsed.header;
            packet = rest.first(parsed.packet.size());
            if (!cryptoSetup_) begin(*header);
        }
        rest = rest.subspan(packet.size());
        auto opened = open(header ? &*header : nullptr, packet);
        // A packet whose keys are missing, or with a short header and a foreign connection id, is
        // passed over. Its number is not noted, so ack() will not confirm it.
        if (!opened) continue;
        space(opened->level).received.push_back(opened->number);
        for (const Frame& frame : opened->frames)
            if (auto* crypto = std::get_if<CryptoFrame>(&frame)) takeMessages(*crypto, opened->level);
        packets.push_back(std::move(*opened));
    }
    received.insert(received.end(), packets.begin(), packets.end());
    return packets;
}

void ScriptedServer::takeMessages(const CryptoFrame& frame, EncryptionLevel level) {
    valueOf(cryptoStreams_.HandleCryptoFrame(frame, level));
    // One frame may close a gap and free several pieces, hence the loop until nothing is left in
    // order.
    for (Bytes data = cryptoStreams_.GetCryptoData(level); !data.empty(); data = cryptoStreams_.GetCryptoData(level))
        valueOf(cryptoSetup_->HandleMessage(data, level, someTime));
    handleEvents();
}

void ScriptedServer::handleEvents() {
    for (Event event = cryptoSetup_->NextEvent(); event.Kind != EventNoEvent; event = cryptoSetup_->NextEvent()) {
        if (event.Kind == EventWriteInitialData) append(space(EncryptionLevel::Initial).handshake, event.Data);
        if (event.Kind == EventWriteHandshakeData) append(space(EncryptionLevel::Handshake).handshake, event.Data);
        // The session ticket is what a client needs for 0-RTT on its next connection, so it is
        // queued just when that is allowed. It leaves as handshake data at the 1-RTT level.
        if (event.Kind == EventHandshakeComplete && allow0RTT)
            append(space(EncryptionLevel::OneRTT).handshake, valueOf(cryptoSetup_->GetSessionTicket()));
    }
}

std::optional<ScriptedServer::ReceivedPacket> ScriptedServer::open(const Header* header, MutableBytes packet) {
    ReceivedPacket opened{};
    // In a short header the packet number follows the first byte and our own connection id: with
    // an id of 4 bytes it starts at offset 5.
    std::size_t numberStart = 1u + std::size_t(connID.Len());
    opened.level = EncryptionLevel::OneRTT;
    if (header) {
        numberStart = std::size_t(header->parsedLen);
        opened.level = header->Type == PacketType::Initial   ? EncryptionLevel::Initial
                       : header->Type == PacketType::ZeroRTT ? EncryptionLevel::ZeroRTT
                                                             : EncryptionLevel::Handshake;
        opened.token = header->Token;
    }
    const auto longOpener = opened.level == EncryptionLevel::Initial     ? cryptoSetup_->GetInitialOpener()
                            : opened.level == EncryptionLevel::Handshake ? cryptoSetup_->GetHandshakeOpener()
                                                                         : cryptoSetup_->Get0RTTOpener();
    const auto shortOpener = cryptoSetup_->Get1RTTOpener(someTime);
    if (header ? !longOpener : !shortOpener) return std::nullopt;
    if (!header && !std::ranges::equal(packet.subspan(1, numberStart - 1), connID.Bytes())) return std::nullopt;
    // Removes the header protection. The length of the packet number is itself hidden, so 4 bytes
    // are unmasked first and those beyond the real length are put back. With a length of 2, the
    // third and fourth byte belong to the sealed payload, and opening would fail if they stayed
    // changed.
    auto unmask = [&](auto& keys) {
        const Bytes hidden(packet.begin() + std::ptrdiff_t(numberStart),
                           packet.begin() + std::ptrdiff_t(numberStart) + 4);
        keys.DecryptHeader(packet.subspan(numberStart + 4, 16), packet[0], packet.subspan(numberStart, 4));
        const std::size_t length = (packet[0] & 3) + 1u;
        std::copy(hidden.begin() + std::ptrdiff_t(length), hidden.end(),
                  packet.begin() + std::ptrdiff_t(numberStart + length));
        const auto number = Reader(packet.subspan(numberStart)).integer(length);
        // The packet carries just the low bytes of the number; the keys complete it from the
        // numbers seen before.
        opened.number = keys.DecodePacketNumber(PacketNumber(number), PacketNumberLen(length));
        return numberStart + length;
    };
    const std::size_t payloadStart = header ? unmask(**longOpener) : unmask(**shortOpener);
    // The associated data is the header as it was before protection, so it can be taken only after
    // unmask() has restored it.
    const ByteView associated = packet.first(payloadStart);
    const MutableBytes sealed = packet.subspan(payloadStart);
    const auto phase = packet[0] & 4 ? KeyPhaseBit::One : KeyPhaseBit::Zero;
    ByteView frames = valueOf(header ? (*longOpener)->Open(sealed, opened.number, associated)
                                     : (*shortOpener)->Open(sealed, someTime, opened.number, phase, associated));
    while (!frames.empty()) {
        const std::size_t before = frames.size();
        const auto firstFrame = std::find_if(frames.begin(), frames.end(), [](auto byte) { return byte != 0; });
        // Measured while an ACK is the sole frame so far: an ACK, three zero bytes and a PING give
        // 3. If zeros fill the rest of the packet, all of them count.
        if (opened.frames.size() == 1 && std::holds_alternative<AckFrame>(opened.frames[0]))
            opened.paddingAfterAck = std::size_t(firstFrame - frames.begin());
        auto frame = FrameParser({.datagrams = true, .resetStreamAt = true}).Parse(frames, opened.level);
        auto parsed = valueOf(std::move(frame));
        // Parsing moves the view forward. Stopping when it did not move keeps this from looping
        // forever.
        if (!parsed || before == frames.size()) break;
        opened.frames.push_back(std::move(*parsed));
    }
    return opened;
}

// MARK: sending

AckFrame ScriptedServer::ack(EncryptionLevel level) const {
    std::vector<PacketNumber> numbers = space(level).received;
    std::sort(numbers.rbegin(), numbers.rend());
    // Ranges go from the largest number down. Received 1, 2, 4 and 2 again become 4, 2, 1 and then
    // the ranges 4 to 4 and 1 to 2. A repeated number left in would start a range of its own.
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    AckFrame ack;
    for (PacketNumber number : numbers) {
        if (!ack.AckRanges.empty() && ack.AckRanges.back().Smallest == number + 1)
            ack.AckRanges.back().Smallest = number;
        else
            ack.AckRanges.push_back({number, number});
    }
    return ack;
}

Bytes ScriptedServer::packet(EncryptionLevel level, const std::vector<Frame>& frames, const PacketOptions& options) {
    Bytes payload;
    for (const Frame& frame : frames) {
        // An ACK needs at least one range, so one made before anything was received is left out.
        if (auto* ack = std::get_if<AckFrame>(&frame); ack && ack->AckRanges.empty()) continue;
        valueOf(Append(payload, frame));
    }
    return packetOf(level, std::move(payload), options);
}

Bytes ScriptedServer::packetOf(EncryptionLevel level, Bytes payload, const PacketOptions& options) {
    Space& from = space(level);
    const PacketNumber number = options.number.value_or(from.next);
    // A number chosen by the test does not turn the count back: with 3 next, sending 10 makes it
    // 11, while sending 1 leaves it at 3.
    from.next = std::max(from.next, number + 1);

    Bytes packet;
    Sealer* sealer = nullptr;
    if (level == EncryptionLevel::OneRTT) {
        ShortHeaderSealer* keys = valueOf(cryptoSetup_->Get1RTTSealer());
        AppendShortHeader(packet, {}, number, 4, keys->KeyPhase());
        sealer = keys;
    } else {
        ExtendedHeader header;
        const bool isInitial = level == EncryptionLevel::Initial;
        sealer = valueOf(isInitial ? cryptoSetup_->GetInitialSealer() : cryptoSetup_->GetHandshakeSealer());
        header.Type = isInitial ? PacketType::Initial : PacketType::Handshake;
        header.Version = version;
        header.SrcConnectionID = options.source.value_or(connID);
        // Counts what follows the length field: the 4-byte number, the payload and the tag added
        // by sealing. A payload of 100 gives 104 plus the tag.
        header.Length = ByteCount(4 + payload.size() + aeadOverhead);
        header.PacketNumber = number;
        header.PacketNumberLen = 4;
        valueOf(header.Append(packet));
    }
    // Set before sealing, so the bits are covered by the tag: the client can open the packet and
    // has to judge the bits themselves.
    packet[0] |= options.extraBits;
    const std::size_t payloadStart = packet.size();
    append(packet, payload);
    // Sealing writes the tag behind the payload in place. The view below is taken after this last
    // resize, which may move the bytes.
    packet.resize(packet.size() + aeadOverhead);
    const MutableBytes bytes(packet);
    sealer->Seal(bytes.subspan(payloadStart), number, bytes.first(payloadStart));
    // Must follow the sealing, as the mask is computed from the sealed bytes and the tag covers
    // the header unmasked. As the number has 4 bytes, the sample starts right at the payload.
    sealer->EncryptHeader(bytes.subspan(payloadStart, 16), bytes[0], bytes.subspan(payloadStart - 4, 4));
    return packet;
}

std::vector<Bytes> ScriptedServer::answers() {
    std::vector<Bytes> datagrams;
    for (EncryptionLevel level : {EncryptionLevel::Initial, EncryptionLevel::Handshake, EncryptionLevel::OneRTT}) {
        Space& from = space(level);
        // Sent bytes are removed and the offset moves on, so 2500 bytes become pieces at 0, 1000
        // and 2000, each in a datagram of its own. A second call returns just what was queued
        // since; to repeat something a test has to keep the datagram.
        while (!from.handshake.empty()) {
            const auto size = std::ptrdiff_t(std::min(from.handshake.size(), messagePieceSize));
            CryptoFrame crypto{from.handshakeOffset, Bytes(from.handshake.begin(), from.handshake.begin() + size)};
            from.handshake.erase(from.handshake.begin(), from.handshake.begin() + size);
            from.handshakeOffset += size;
            std::vector<Frame> frames;
            if (!from.received.empty()) frames.push_back(ack(level));
            frames.push_back(std::move(crypto));
            datagrams.push_back(packet(level, frames));
        }
    }
    return datagrams;
}

} // namespace engine::quic
