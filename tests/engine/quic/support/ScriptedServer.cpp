#include "engine/quic/support/ScriptedServer.h"

#include <stdexcept>

namespace engine::quic {

namespace {

constexpr std::size_t messagePieceSize = 1000;

} // namespace

// MARK: receiving

void ScriptedServer::begin(const Header& first) {
    originalDestConnID_ = first.DestConnectionID;
    LongHeaderKeys keys = NewInitialAEAD(originalDestConnID_, Perspective::Server, version);
    spaces_[0].sealer = std::move(keys.sealer);
    spaces_[0].opener = std::move(keys.opener);
    TransportParameters parameters{.InitialMaxStreamDataBidiLocal = 100'000,
                                   .InitialMaxStreamDataBidiRemote = 100'000,
                                   .InitialMaxStreamDataUni = 100'000,
                                   .InitialMaxData = 1'000'000,
                                   .MaxUniStreamNum = 10,
                                   .MaxBidiStreamNum = 10,
                                   .OriginalDestinationConnectionID = originalDestConnID_,
                                   .InitialSourceConnectionID = connID};
    adjustParameters(parameters);
    TlsEngine::Handler& handler = *this;
    tls_ = std::make_unique<TlsEngine>(newServerSsl(tls), *parameters.Marshal(Perspective::Server), handler);
    if (acceptsEarlyData) tls_->EnableEarlyData();
}

std::vector<ScriptedServer::ReceivedPacket> ScriptedServer::receive(const Bytes& datagram) {
    Bytes copy = datagram;
    std::vector<ReceivedPacket> packets;
    for (MutableBytes rest(copy); !rest.empty();) {
        std::optional<Header> header;
        MutableBytes packet = rest;
        if (isLongHeader(rest[0])) {
            auto parsed = ParsePacket(rest);
            if (!parsed) throw std::runtime_error(parsed.error().text());
            header = parsed->header;
            packet = rest.first(parsed->packet.size());
            if (!tls_) begin(*header);
        }
        rest = rest.subspan(packet.size());
        auto opened = open(header ? &*header : nullptr, packet);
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
    CryptoStream& stream = cryptoStreams_.at(level);
    if (!stream.HandleCryptoFrame(frame)) throw std::runtime_error("bad CRYPTO frame");
    for (Bytes piece = stream.GetCryptoData(); !piece.empty(); piece = stream.GetCryptoData())
        if (auto taken = tls_->HandleMessage(piece, level); !taken) throw std::runtime_error(taken.error().text());
}

std::optional<ScriptedServer::ReceivedPacket> ScriptedServer::open(const Header* header, MutableBytes packet) {
    ReceivedPacket opened{};
    std::size_t numberStart = 1u + std::size_t(connID.Len());
    opened.level = EncryptionLevel::OneRTT;
    if (header) {
        numberStart = std::size_t(header->parsedLen);
        opened.level = header->Type == PacketType::Initial   ? EncryptionLevel::Initial
                       : header->Type == PacketType::ZeroRTT ? EncryptionLevel::ZeroRTT
                                                             : EncryptionLevel::Handshake;
        opened.token = header->Token;
    }
    LongHeaderOpener* opener =
        opened.level == EncryptionLevel::ZeroRTT ? zeroRTTOpener_.get() : space(opened.level).opener.get();
    if (header ? !opener : !has1RTTOpener_) return std::nullopt;
    if (!header && !std::ranges::equal(packet.subspan(1, numberStart - 1), connID.Bytes())) return std::nullopt;
    auto unmask = [&](auto& keys) {
        const Bytes hidden(packet.begin() + std::ptrdiff_t(numberStart),
                           packet.begin() + std::ptrdiff_t(numberStart) + 4);
        keys.DecryptHeader(packet.subspan(numberStart + 4, 16), packet[0], packet.subspan(numberStart, 4));
        const std::size_t length = (packet[0] & 3) + 1u;
        std::copy(hidden.begin() + std::ptrdiff_t(length), hidden.end(),
                  packet.begin() + std::ptrdiff_t(numberStart + length));
        const auto number = Reader(packet.subspan(numberStart)).integer(length);
        opened.number = keys.DecodePacketNumber(PacketNumber(number), PacketNumberLen(length));
        return numberStart + length;
    };
    const std::size_t payloadStart = header ? unmask(*opener) : unmask(aead_);
    const ByteView associated = packet.first(payloadStart);
    const MutableBytes sealed = packet.subspan(payloadStart);
    const auto phase = packet[0] & 4 ? KeyPhaseBit::One : KeyPhaseBit::Zero;
    auto payload = header ? opener->Open(sealed, opened.number, associated)
                          : aead_.Open(sealed, Time(std::chrono::hours(1)), opened.number, phase, associated);
    if (!payload) throw std::runtime_error(payload.error().text());
    ByteView frames = *payload;
    while (!frames.empty()) {
        const std::size_t before = frames.size();
        const auto firstFrame = std::find_if(frames.begin(), frames.end(), [](auto byte) { return byte != 0; });
        if (opened.frames.size() == 1 && std::holds_alternative<AckFrame>(opened.frames[0]))
            opened.paddingAfterAck = std::size_t(firstFrame - frames.begin());
        auto frame = FrameParser({.datagrams = true, .resetStreamAt = true}).Parse(frames, opened.level);
        if (!frame) throw std::runtime_error(frame.error().text());
        if (!*frame || before == frames.size()) break;
        opened.frames.push_back(std::move(**frame));
    }
    return opened;
}

// MARK: sending

AckFrame ScriptedServer::ack(EncryptionLevel level) const {
    std::vector<PacketNumber> numbers = space(level).received;
    std::sort(numbers.rbegin(), numbers.rend());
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
        if (auto* ack = std::get_if<AckFrame>(&frame); ack && ack->AckRanges.empty()) continue;
        if (auto written = Append(payload, frame); !written) throw std::runtime_error(written.error().text());
    }
    return packetOf(level, std::move(payload), options);
}

Bytes ScriptedServer::packetOf(EncryptionLevel level, Bytes payload, const PacketOptions& options) {
    Space& from = space(level);
    const PacketNumber number = options.number.value_or(from.next);
    from.next = std::max(from.next, number + 1);

    Bytes packet;
    Sealer* sealer = from.sealer.get();
    if (level == EncryptionLevel::OneRTT) {
        sealer = &aead_;
        AppendShortHeader(packet, {}, number, 4, aead_.KeyPhase());
    } else {
        ExtendedHeader header;
        header.Type = level == EncryptionLevel::Initial ? PacketType::Initial : PacketType::Handshake;
        header.Version = version;
        header.SrcConnectionID = options.source.value_or(connID);
        header.Length = ByteCount(4 + payload.size() + aeadOverhead);
        header.PacketNumber = number;
        header.PacketNumberLen = 4;
        if (auto written = header.Append(packet); !written) throw std::runtime_error(written.error().text());
    }
    packet[0] |= options.extraBits;
    const std::size_t payloadStart = packet.size();
    append(packet, payload);
    packet.resize(packet.size() + aeadOverhead);
    const MutableBytes bytes(packet);
    sealer->Seal(bytes.subspan(payloadStart), number, bytes.first(payloadStart));
    sealer->EncryptHeader(bytes.subspan(payloadStart, 16), bytes[0], bytes.subspan(payloadStart - 4, 4));
    return packet;
}

std::vector<Bytes> ScriptedServer::answers() {
    std::vector<Bytes> datagrams;
    for (EncryptionLevel level : {EncryptionLevel::Initial, EncryptionLevel::Handshake, EncryptionLevel::OneRTT}) {
        Space& from = space(level);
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

// MARK: the handshake

Result<> ScriptedServer::readSecret(EncryptionLevel level, const CipherSuite& suite, ByteView secret) {
    if (level == EncryptionLevel::ZeroRTT) {
        zeroRTTOpener_ = std::make_unique<LongHeaderOpener>(suite, secret, version);
    } else if (level == EncryptionLevel::OneRTT) {
        aead_.SetReadKey(suite, secret);
        has1RTTOpener_ = true;
    } else {
        space(level).opener = std::make_unique<LongHeaderOpener>(suite, secret, version);
    }
    return {};
}

Result<> ScriptedServer::writeSecret(EncryptionLevel level, const CipherSuite& suite, ByteView secret) {
    if (level == EncryptionLevel::OneRTT)
        aead_.SetWriteKey(suite, secret);
    else
        space(level).sealer = std::make_unique<LongHeaderSealer>(suite, secret, version);
    writeLevel_ = level;
    return {};
}

Result<> ScriptedServer::writeMessage(ByteView message) {
    if (writeLevel_ != EncryptionLevel::OneRTT || tls.earlyData) append(space(writeLevel_).handshake, message);
    return {};
}

} // namespace engine::quic
