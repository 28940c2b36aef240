#pragma once
// The words that every part of the QUIC client speaks in: numbers, identifiers, encryption levels, versions
// and times. Plain values, safe on any thread.

#include "platform/Bytes.h"
#include "platform/Clock.h"

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <span>
#include <string>

namespace engine::quic {

using platform::Bytes;
using platform::ByteView;
using platform::Duration;

/// Monotonic time; `noTime` marks one that is not set. No clock of the project ever reads it.
using Time = platform::Instant;
inline constexpr Time noTime{};
constexpr bool isSet(Time time) { return time != noTime; }

using PacketNumber = std::int64_t;
inline constexpr PacketNumber noPacketNumber = -1;
/// Bytes of a shortened packet number on the wire, 1 to 4.
using PacketNumberLen = std::uint8_t;

/// Sizes and stream offsets.
using ByteCount = std::int64_t;
inline constexpr ByteCount noByteCount = -1;
inline constexpr ByteCount maxByteCount = (ByteCount(1) << 62) - 1;

using StreamID = std::int64_t;
/// A count of streams of one type.
using StreamNum = std::int64_t;
inline constexpr StreamNum maxStreamCount = StreamNum(1) << 60;

using StatelessResetToken = std::array<std::uint8_t, 16>;

/// The size of a datagram that we are ready to receive, and of the buffers that hold one.
inline constexpr ByteCount maxPacketBufferSize = 1452;
/// What every QUIC path must carry.
inline constexpr ByteCount minMaxUDPPayloadSize = 1200;
inline constexpr int maxConnectionIDLen = 20;
inline constexpr std::uint8_t defaultAckDelayExponent = 3;
inline constexpr Duration defaultMaxAckDelay = std::chrono::milliseconds(25);

enum class StreamType : std::uint8_t { Uni = 0, Bidi = 1 };
enum class Perspective { Server = 1, Client = 2 };
enum class EncryptionLevel : std::uint8_t { Initial = 1, Handshake = 2, ZeroRTT = 3, OneRTT = 4 };
enum class PacketType : std::uint8_t { Initial = 1, Retry = 2, Handshake = 3, ZeroRTT = 4 };
enum class KeyPhaseBit : std::uint8_t { Undefined = 0, Zero = 1, One = 2 };
/// The mark on a datagram's IP header.
enum class ECN : std::uint8_t { Unsupported = 0, NotECT = 1, ECT1 = 2, ECT0 = 3, CE = 4 };

std::string String(Perspective);
std::string String(EncryptionLevel);
std::string String(PacketType);
std::string String(KeyPhaseBit);
std::string String(ECN);

/// The generation of the 1-RTT keys, counted from 0.
struct KeyPhase {
    std::uint64_t generation = 0;
    KeyPhaseBit Bit() const { return generation % 2 ? KeyPhaseBit::One : KeyPhaseBit::Zero; }
};

enum class Version : std::uint32_t {
    Negotiation = 0, // not a version: marks a Version Negotiation packet
    V1 = 0x00000001,
    V2 = 0x6b3343cf,
    Draft29 = 0xff00001d,
    Unknown = 0xffffffff,
};
inline constexpr std::array supportedVersions{Version::V1, Version::V2}; // the preferred one first
bool isSupported(Version);
std::string String(Version);
/// "[v1 v2]"
std::string String(std::span<const Version>);

/// Up to 20 bytes that name a connection; none is a valid value too.
class ConnectionID {
public:
    ConnectionID() = default;
    /// `bytes` must not be longer than 20.
    explicit ConnectionID(ByteView bytes);

    int Len() const { return length_; }
    ByteView Bytes() const { return {bytes_.data(), length_}; }
    /// Lower-case hexadecimal, or "(empty)".
    std::string String() const;

    friend bool operator==(const ConnectionID&, const ConnectionID&) = default;
    friend auto operator<=>(const ConnectionID&, const ConnectionID&) = default;

private:
    std::array<std::uint8_t, maxConnectionIDLen> bytes_{};
    std::uint8_t length_ = 0;
};

/// Up to 255 bytes: what a packet of a version that we don't know may carry as its connection ID.
struct ArbitraryLenConnectionID {
    Bytes bytes;
    std::string String() const;
    friend bool operator==(const ArbitraryLenConnectionID&, const ArbitraryLenConnectionID&) = default;
};

/// A broken invariant of our own, which no input from outside can bring about. The connection's thread
/// catches it, logs the text and closes that one connection.
class InternalFault : public std::exception {
public:
    explicit InternalFault(std::string text) : text_(std::move(text)) {}
    const char* what() const noexcept override { return text_.c_str(); }

private:
    std::string text_;
};
[[noreturn]] void bug(std::string text);

} // namespace engine::quic
