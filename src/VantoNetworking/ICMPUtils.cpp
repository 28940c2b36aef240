#include "VantoNetworking/ICMPUtils.h"

#include "platform/Random.h"
#include "platform/packets/IpPacket.h"

#include <cstring>
#include <netinet/in.h>

namespace kestovane::VantoNetworking::ICMPUtils {

using platform::Bytes;
using platform::ByteView;
using platform::fail;
using platform::Result;

namespace {

// Offsets in the message: type and code come first.
constexpr std::size_t checksumAt = 2, identifierAt = 4, sequenceAt = 6, fingerprintAt = 8;
constexpr std::size_t headerSize = 24; // with the fingerprint
constexpr std::size_t smallestIPHeader = sizeof(IPHeader);
constexpr std::int64_t largestMessage = 65535 - smallestIPHeader;

std::unexpected<platform::Error> mismatch(const platform::Error& kind, unsigned received, std::string_view other,
                                          unsigned value) {
    return fail(PingError::with(kind, "received: " + std::to_string(received) + ", " + std::string(other) + ": " +
                                          std::to_string(value)));
}
std::unexpected<platform::Error> unexpectedValue(const platform::Error& kind, std::size_t received) {
    return fail(PingError::with(kind, "received: " + std::to_string(received)));
}

std::uint16_t storedChecksum(ByteView message) {
    std::uint16_t checksum;
    std::memcpy(&checksum, message.data() + checksumAt, sizeof checksum);
    return checksum;
}

} // namespace

Result<std::uint16_t> computeChecksum(ByteView message) {
    if (message.size() % 2 != 0) return fail(PingError::unexpectedPayloadLength);
    std::uint16_t sum = platform::foldSum(
        platform::addToSum(platform::addToSum(0, message.first(checksumAt)), message.subspan(identifierAt)));
    if (sum == 0xFFFF) return fail(PingError::checksumOutOfBounds);
    return static_cast<std::uint16_t>(~sum);
}

Result<Bytes> makeEchoRequest(std::uint16_t identifier, std::uint16_t sequenceIndex, const platform::Uuid& fingerprint,
                              std::int64_t payloadSize) {
    const auto ownPayload = static_cast<std::int64_t>(fingerprint.bytes.size());
    if (payloadSize > largestMessage - static_cast<std::int64_t>(fingerprintAt))
        return fail(PingError::unexpectedPayloadLength);
    const std::int64_t additional = payloadSize > ownPayload ? payloadSize - ownPayload : 0;
    Bytes message(headerSize + static_cast<std::size_t>(additional));
    message[0] = coding::rawValue(ICMPType::EchoRequest);
    platform::put16(&message[identifierAt], identifier);
    platform::put16(&message[sequenceAt], sequenceIndex);
    std::copy(fingerprint.bytes.begin(), fingerprint.bytes.end(), message.begin() + fingerprintAt);
    if (auto filled = platform::fillRandom(std::span(message).subspan(headerSize)); !filled)
        return fail(PingError::with(PingError::packageCreationFailed, "error: " + filled.error().text()));

    auto checksum = computeChecksum(message);
    if (!checksum) return fail(checksum.error());
    std::memcpy(&message[checksumAt], &*checksum, sizeof *checksum);
    return message;
}

std::optional<std::size_t> icmpHeaderOffset(ByteView packet) {
    constexpr std::size_t protocolAt = 9;
    if (packet.size() < smallestIPHeader + headerSize || packet[0] >> 4 != 4 || packet[protocolAt] != IPPROTO_ICMP)
        return std::nullopt;
    const std::size_t offset = (packet[0] & 15) * 4;
    return packet.size() >= offset + headerSize ? std::optional(offset) : std::nullopt;
}

Result<bool> validateResponse(ByteView packet, const platform::Uuid& fingerprint, std::uint16_t identifier,
                              const std::set<std::uint16_t>& erroredIndices, std::uint16_t sequenceIndex) {
    // All pingers of the machine may see all replies: what is too short to hold a fingerprint isn't ours.
    if (packet.size() < smallestIPHeader + headerSize || packet.size() < (packet[0] & 15) * 4 + headerSize)
        return false;
    auto offset = icmpHeaderOffset(packet);
    if (!offset) return fail(PingError::invalidHeaderOffset);
    const ByteView message = packet.subspan(*offset);
    if (!std::equal(fingerprint.bytes.begin(), fingerprint.bytes.end(), message.begin() + fingerprintAt)) return false;

    auto calculated = computeChecksum(message);
    if (!calculated) return fail(calculated.error());
    if (std::uint16_t received = storedChecksum(message); received != *calculated)
        return mismatch(PingError::checksumMismatch, received, "calculated", *calculated);
    if (message[0] != coding::rawValue(ICMPType::EchoReply)) return unexpectedValue(PingError::invalidType, message[0]);
    if (message[1] != 0) return unexpectedValue(PingError::invalidCode, message[1]);
    if (std::uint16_t received = platform::get16(&message[identifierAt]); received != identifier)
        return mismatch(PingError::identifierMismatch, received, "expected", identifier);
    const std::uint16_t received = platform::get16(&message[sequenceAt]);
    if (received == sequenceIndex) return true;
    if (erroredIndices.contains(received)) return false;
    return mismatch(PingError::invalidSequenceIndex, received, "expected", sequenceIndex);
}

} // namespace kestovane::VantoNetworking::ICMPUtils
