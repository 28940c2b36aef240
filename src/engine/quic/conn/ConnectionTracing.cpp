// What a connection tells its trace.

#include "engine/quic/conn/Connection.h"

#include <zlib.h>

namespace engine::quic {

using platform::SocketAddress;

namespace {

// Both values that put no mark on the packet become an empty text in the trace.
std::string textOf(ECN ecn) { return ecn == ECN::Unsupported || ecn == ECN::NotECT ? "" : String(ecn); }

// Fills exactly one of the two fields, and recordStarted relies on that to tell the address kind.
// Four bytes mean IPv4; any other length is copied into the 16-byte form.
trace::PathEndpointInfo toPathEndpointInfo(const SocketAddress& address) {
    trace::PathEndpointInfo info;
    if (address.ip().size() == 4)
        std::ranges::copy(address.ip(), info.IPv4.emplace(Endpoint<4>{.port = address.port()}).address.begin());
    else
        std::ranges::copy(address.ip(), info.IPv6.emplace(Endpoint<16>{.port = address.port()}).address.begin());
    return info;
}

} // namespace

// A CRC-32 over the whole datagram, so packets coalesced in it share one ID in the trace. It is a
// label and not unique: equal bytes give equal IDs. As a check, the ASCII digits 123456789 give
// 0xCBF43926.
std::uint32_t Connection::datagramID(ByteView datagram) {
    return static_cast<std::uint32_t>(::crc32(0, datagram.data(), static_cast<unsigned>(datagram.size())));
}

void Connection::recordStarted(const Settings& settings) const {
    // Both addresses are needed; if either is absent, no start event is written.
    if (!recorder_ || !settings.localAddr || !settings.remoteAddr) return;
    const SocketAddress& local = *settings.localAddr;
    const trace::PathEndpointInfo remote = toPathEndpointInfo(*settings.remoteAddr);
    // A socket for any address shows none of its own: give the one of the remote address's kind.
    const SocketAddress shown =
        local.isUnspecified() ? *SocketAddress::from(remote.IPv4 ? "0.0.0.0" : "::", local.port()) : local;
    record(trace::StartedConnection{toPathEndpointInfo(shown), remote});
}

// Writes one event for each datagram, so 3 gives three events and 0 gives none. They carry only
// the trigger, as the function is given nothing but a count.
void Connection::missed(std::size_t datagrams) const {
    while (recorder_ && datagrams-- > 0) recorder_->RecordEvent(trace::PacketDropped{.Trigger = "dos_prevention"});
}

// Writes one event per packet, all with the same datagram ID. The frames must still be in place,
// so registerSent calls this before it moves them out.
void Connection::recordSent(const PackedDatagram& datagram, ECN ecn) const {
    if (!recorder_) return;
    const std::uint32_t id = datagramID(datagram.Data);
    for (const PackedPacket& packet : datagram.Packets) {
        const ExtendedHeader& header = packet.Header;
        const bool isShort = packet.EncryptionLevel == EncryptionLevel::OneRTT;
        // A short header is one leading byte, the destination connection ID and the packet number.
        // With an 8-byte ID and a 2-byte number that is 11, so a 1200-byte packet has a payload
        // length of 1189. Long headers carry their own length field, which is used instead.
        const ByteCount shortHeaderLength = 1 + header.DestConnectionID.Len() + header.PacketNumberLen;
        trace::PacketSent event{.Header = {.PacketType = tracedPacketType(packet.EncryptionLevel),
                                           .PacketNumber = header.PacketNumber,
                                           .KeyPhaseBit = packet.KeyPhase,
                                           .Version = version_,
                                           .SrcConnectionID = isShort ? ConnectionID() : header.SrcConnectionID,
                                           .DestConnectionID = header.DestConnectionID},
                                .Raw = {.Length = packet.Length,
                                        .PayloadLength = isShort ? packet.Length - shortHeaderLength : header.Length},
                                .DatagramID = id,
                                .ECN = textOf(ecn)};
        // The acknowledgement comes first, then the other frames, then stream frames, the same
        // order as in logSent.
        if (packet.Contents.ack) event.Frames.push_back(*packet.Contents.ack);
        for (const auto* frames : {&packet.Contents.frames, &packet.Contents.streamFrames})
            for (const SentFrame& frame : *frames) event.Frames.push_back(trace::tracedFrame(frame.frame));
        recorder_->RecordEvent(event);
    }
}

void Connection::recordReceived(const UnpackedPacket& packet, std::vector<trace::Frame> frames,
                                const Arrival& arrival) const {
    if (!recorder_) return;
    // Empty for a short-header packet, which carries neither a source connection ID nor a length
    // field; both uses below therefore have a fallback.
    const auto& header = packet.Header;
    // The payload is already decrypted, so the AEAD overhead is added back to get its length on
    // the wire. With an overhead of 16, 100 bytes of plaintext count as 116.
    const auto sealed = static_cast<ByteCount>(packet.Payload.size() + aeadOverhead);
    recorder_->RecordEvent(
        trace::PacketReceived{.Header = {.PacketType = tracedPacketType(packet.EncryptionLevel),
                                         .PacketNumber = packet.PacketNumber,
                                         .KeyPhaseBit = packet.KeyPhase,
                                         .Version = version_,
                                         .SrcConnectionID = header ? header->SrcConnectionID : ConnectionID(),
                                         .DestConnectionID = packet.DestConnectionID},
                              .Raw = {.Length = packet.Length, .PayloadLength = header ? header->Length : sealed},
                              .DatagramID = arrival.datagramID,
                              .Frames = std::move(frames),
                              .ECN = textOf(arrival.ecn)});
}

// A Retry packet has no packet number and no frames, so its token and connection IDs are what the
// event can show.
void Connection::recordRetry(const Header& header, std::size_t size, const Arrival& arrival) const {
    record(trace::PacketReceived{.Header = {.PacketType = "retry",
                                            .Version = header.Version,
                                            .SrcConnectionID = header.SrcConnectionID,
                                            .DestConnectionID = header.DestConnectionID,
                                            .Token = header.Token},
                                 .Raw = {.Length = static_cast<ByteCount>(size)},
                                 .DatagramID = arrival.datagramID,
                                 .Frames = {},
                                 .ECN = textOf(arrival.ecn)});
}

// The caller supplies the header and the reason. The arrival's datagram ID ties the drop to other
// packets from the same datagram.
void Connection::recordDropped(const trace::PacketHeader& header, std::size_t size, std::string_view trigger,
                               const Arrival& arrival) const {
    record(trace::PacketDropped{.Header = header,
                                .Raw = {.Length = static_cast<ByteCount>(size)},
                                .DatagramID = arrival.datagramID,
                                .Trigger = trigger});
}

void Connection::recordClosed() const {
    // Closing in order to recreate the connection leaves no closed event. Past this point error_
    // must be set whenever there is a recorder.
    if (!recorder_ || error_->as<CloseForRecreating>()) return;
    trace::ConnectionClosed event;
    // The first match wins, and an error of none of these kinds leaves the trigger at its default.
    if (isTimeout(*error_))
        event.Trigger = "idle_timeout";
    else if (error_->is(StatelessResetError))
        event.Trigger = "stateless_reset";
    else if (error_->as<VersionNegotiationError>())
        event.Trigger = "version_mismatch";
    // Runs independently of the trigger above. Code and reason are filled in only for transport
    // and application errors, each with its own code field; other errors keep the defaults here.
    if (const auto* transport = error_->as<TransportError>()) {
        event.ByPeer = transport->Remote;
        event.ConnectionError = transport->ErrorCode;
        event.Reason = transport->ErrorMessage;
    } else if (const auto* application = error_->as<ApplicationError>()) {
        event.ByPeer = application->Remote;
        event.ApplicationError = application->ErrorCode;
        event.Reason = application->ErrorMessage;
    }
    recorder_->RecordEvent(event);
}

} // namespace engine::quic
