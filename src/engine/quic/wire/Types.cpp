#include "engine/quic/wire/Types.h"

#include "coding/Text.h"

#include <fmt/format.h>

namespace engine::quic {

namespace {

std::string hexOrEmpty(ByteView bytes) { return bytes.empty() ? "(empty)" : coding::hex(bytes); }

} // namespace

std::string String(Perspective perspective) {
    switch (perspective) {
    case Perspective::Server: return "server";
    case Perspective::Client: return "client";
    }
    return "invalid perspective";
}

std::string String(EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial: return "Initial";
    case EncryptionLevel::Handshake: return "Handshake";
    case EncryptionLevel::ZeroRTT: return "0-RTT";
    case EncryptionLevel::OneRTT: return "1-RTT";
    }
    return "unknown";
}

std::string String(PacketType type) {
    switch (type) {
    case PacketType::Initial: return "Initial";
    case PacketType::Retry: return "Retry";
    case PacketType::Handshake: return "Handshake";
    case PacketType::ZeroRTT: return "0-RTT Protected";
    }
    return fmt::format("unknown packet type: {}", static_cast<int>(type));
}

std::string String(KeyPhaseBit bit) {
    switch (bit) {
    case KeyPhaseBit::Zero: return "0";
    case KeyPhaseBit::One: return "1";
    case KeyPhaseBit::Undefined: break;
    }
    return "undefined";
}

std::string String(ECN mark) {
    switch (mark) {
    case ECN::Unsupported: return "ECN unsupported";
    case ECN::NotECT: return "Not-ECT";
    case ECN::ECT1: return "ECT(1)";
    case ECN::ECT0: return "ECT(0)";
    case ECN::CE: return "CE";
    }
    return fmt::format("invalid ECN value: {}", static_cast<int>(mark));
}

bool isSupported(Version version) {
    return std::find(supportedVersions.begin(), supportedVersions.end(), version) != supportedVersions.end();
}

std::string String(Version version) {
    switch (version) {
    case Version::V1: return "v1";
    case Version::V2: return "v2";
    case Version::Draft29: return "draft-29";
    case Version::Unknown: return "unknown";
    case Version::Negotiation: break;
    }
    auto number = static_cast<std::uint32_t>(version);
    if (number >= 0x51303031 && number <= 0x51303439) // "Q001" to "Q049"
        return fmt::format("gQUIC {}", 10 * (number - 0x51303030) / 256 + number % 16);
    return fmt::format("{:#x}", number);
}

std::string String(std::span<const Version> versions) {
    std::string text;
    for (Version version : versions) text += (text.empty() ? "" : " ") + String(version);
    return "[" + text + "]";
}

ConnectionID::ConnectionID(ByteView bytes) {
    if (bytes.size() > bytes_.size()) bug("invalid conn id length");
    std::copy(bytes.begin(), bytes.end(), bytes_.begin());
    length_ = static_cast<std::uint8_t>(bytes.size());
}

std::string ConnectionID::String() const { return hexOrEmpty(Bytes()); }
std::string ArbitraryLenConnectionID::String() const { return hexOrEmpty(bytes); }

void bug(std::string text) { throw InternalFault(std::move(text)); }

} // namespace engine::quic
