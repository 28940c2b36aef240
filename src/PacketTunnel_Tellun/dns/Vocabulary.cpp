#include "PacketTunnel_Tellun/dns/Vocabulary.h"

namespace kestovane {

std::string_view RecordType::debugDescription(std::uint16_t type) {
    switch (type) {
    case host: return "A";
    case nameServer: return "NS";
    case alias: return "CNAME";
    case startOfAuthority: return "SOA";
    case pointer: return "PTR";
    case mailExchange: return "MX";
    case text: return "TXT";
    case host6: return "AAAA";
    case service: return "SRV";
    case incrementalZoneTransfer: return "IXFR";
    case standardZoneTransfer: return "AXFR";
    case all: return "*";
    default: return "Unknown";
    }
}

} // namespace kestovane
