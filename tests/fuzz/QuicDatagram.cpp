// sources: src/engine/quic/wire/Header.cpp src/engine/quic/wire/Varint.cpp src/engine/quic/wire/Types.cpp
// sources: src/engine/quic/wire/Errors.cpp src/engine/quic/wire/Logger.cpp src/platform/Error.cpp
// sources: src/platform/Clock.cpp src/platform/Context.cpp src/coding/Text.cpp
// libraries: fmt ssl crypto

#include "engine/quic/wire/Header.h"

using namespace engine::quic;

/// Takes a datagram apart as a connection does, without its keys.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteView rest(data, size);
    if (IsVersionNegotiationPacket(rest)) (void)ParseVersionNegotiationPacket(rest);
    while (!rest.empty()) {
        (void)ParseConnectionID(rest, 0);
        (void)ParseConnectionID(rest, 20);
        if (!isLongHeader(rest[0])) {
            (void)ParseShortHeader(rest, 0);
            break;
        }
        auto parsed = ParsePacket(rest);
        if (!parsed) break;
        if (parsed->packet.size() + parsed->rest.size() != rest.size()) __builtin_trap();
        if (auto extended = ParseExtended(parsed->header, parsed->packet)) {
            Bytes written;
            if (extended->header.Length < 1 << 14 && !extended->header.Append(written)) __builtin_trap();
        }
        rest = parsed->rest;
    }
    return 0;
}
