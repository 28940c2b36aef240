#include "engine/quic/wire/Trace.h"

namespace engine::quic {

std::string_view tracedPacketType(EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial: return "initial";
    case EncryptionLevel::Handshake: return "handshake";
    case EncryptionLevel::ZeroRTT: return "0RTT";
    case EncryptionLevel::OneRTT: return "1RTT";
    }
    bug(fmt::format("unknown encryption level: {}", static_cast<int>(level)));
}

} // namespace engine::quic
