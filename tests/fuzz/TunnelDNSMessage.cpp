// Whatever is read can be written, and what that says stays the same from then on.

// sources: src/PacketTunnel_Tellun/dns/Message.cpp src/PacketTunnel_Tellun/dns/ResourceRecord.cpp
// sources: src/PacketTunnel_Tellun/dns/Vocabulary.cpp src/PacketTunnel_Tellun/dns/Wire.cpp
// sources: src/coding/DomainName.cpp src/coding/Text.cpp src/platform/Error.cpp

#include "PacketTunnel_Tellun/dns/Message.h"

#include <cstdlib>

using kestovane::Message;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto message = Message::deserialize({data, size});
    if (!message) return 0;
    const auto written = message->serialize();
    if (!written) return 0; // a name that passes the limits once its labels are split at their dots
    const auto read = Message::deserialize(*written);
    if (!read) std::abort();
    const auto again = Message::deserialize(read->serialize().value());
    if (!again || again->debugDescription() != read->debugDescription()) std::abort();
    return 0;
}
