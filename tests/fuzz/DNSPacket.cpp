// The answer to any packet is whole, has right checksums, and is the same when it is built in the packet's place.

// sources: src/engine/dns-filter/dnspacket/DNSPacket.cpp src/platform/packets/IpPacket.cpp
// sources: src/platform/Error.cpp

#include "engine/dns-filter/dnspacket/DNSPacket.h"

#include "platform/packets/IpPacket.h"

#include <algorithm>
#include <cstdlib>

using namespace engine::dnspacket;
using platform::Bytes;
using platform::ByteView;
using platform::IpPacket;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ByteView packet(data, size);
    const auto index = IndexDNSMessage(packet);
    if (index > static_cast<std::ptrdiff_t>(size)) std::abort();
    const Bytes payload(packet.begin(), packet.begin() + static_cast<std::ptrdiff_t>(size / 2));
    const auto answer = ResponseTo(packet, payload);
    if (!answer) return index < 0 ? 0 : (std::abort(), 0);

    const auto layout = IpPacket::parse(*answer);
    if (!layout || !hasRightChecksums(*answer, *layout)) std::abort();
    Bytes place(packet.begin(), packet.end());
    place.resize(size + 100);
    const auto inPlace = ResponseTo(place, std::span(place).first(size), payload);
    if (!inPlace || !std::ranges::equal(*answer, *inPlace)) std::abort();
    return 0;
}
