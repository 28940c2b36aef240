/*
 * Translates encryption levels and wire frames into the forms that trace records use. Stream,
 * crypto and datagram frames are reduced to their length and position, so that an event holds no
 * payload.
 */
#include "engine/quic/wire/Trace.h"

#include "platform/Overloaded.h"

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

trace::Frame trace::tracedFrame(const quic::Frame& frame) {
    auto length = [](const Bytes& data) { return static_cast<ByteCount>(data.size()); };
    // The overloads that name a type win over the generic one, which passes a frame on whole; a
    // new frame type with data needs its own. Unqualified frame names mean the records of
    // namespace trace here.
    return std::visit(
        platform::Overloaded{[&](const quic::StreamFrame& f) -> Frame {
                                 return StreamFrame{f.StreamID, f.Offset, length(f.Data), f.Fin};
                             },
                             [&](const quic::CryptoFrame& f) -> Frame { return CryptoFrame{f.Offset, length(f.Data)}; },
                             [&](const quic::DatagramFrame& f) -> Frame { return DatagramFrame{length(f.Data)}; },
                             [](const auto& other) -> Frame { return quic::Frame(other); }},
        frame);
}

} // namespace engine::quic
