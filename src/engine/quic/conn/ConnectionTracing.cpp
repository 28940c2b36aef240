// What a connection tells its trace.

#include "engine/quic/conn/Connection.h"

#include <zlib.h>

namespace engine::quic {

namespace {

std::string textOf(ECN ecn) { return ecn == ECN::Unsupported || ecn == ECN::NotECT ? "" : String(ecn); }

} // namespace

void Connection::recordSent(const PackedDatagram& datagram, ECN ecn) const {
    if (!recorder_) return;
    const auto id =
        static_cast<std::uint32_t>(::crc32(0, datagram.Data.data(), static_cast<unsigned>(datagram.Data.size())));
    for (const PackedPacket& packet : datagram.Packets) {
        trace::PacketSent event{.Header = {.PacketType = tracedPacketType(packet.EncryptionLevel),
                                           .PacketNumber = packet.Header.PacketNumber,
                                           .KeyPhaseBit = packet.KeyPhase,
                                           .Version = version_,
                                           .SrcConnectionID = packet.Header.SrcConnectionID,
                                           .DestConnectionID = packet.Header.DestConnectionID},
                                .Raw = {.Length = packet.Length, .PayloadLength = packet.Header.Length},
                                .DatagramID = id,
                                .ECN = textOf(ecn)};
        if (packet.Contents.ack) event.Frames.push_back(*packet.Contents.ack);
        for (const auto* frames : {&packet.Contents.frames, &packet.Contents.streamFrames})
            for (const SentFrame& frame : *frames) event.Frames.push_back(frame.frame);
        recorder_->RecordEvent(event);
    }
}

void Connection::recordReceived(const UnpackedPacket& packet, std::vector<Frame> frames, ECN ecn) const {
    record(trace::PacketReceived{
        .Header = {.PacketType = tracedPacketType(packet.EncryptionLevel),
                   .PacketNumber = packet.PacketNumber,
                   .KeyPhaseBit = packet.KeyPhase,
                   .Version = version_,
                   .SrcConnectionID = packet.Header ? packet.Header->SrcConnectionID : ConnectionID(),
                   .DestConnectionID = packet.DestConnectionID},
        .Raw = {.PayloadLength = static_cast<ByteCount>(packet.Payload.size())},
        .Frames = std::move(frames),
        .ECN = textOf(ecn)});
}

void Connection::recordDropped(std::string_view packetType, std::size_t size, std::string_view trigger) const {
    record(trace::PacketDropped{
        .Header = {.PacketType = packetType}, .Raw = {.Length = static_cast<ByteCount>(size)}, .Trigger = trigger});
}

void Connection::recordClosed() const {
    if (!recorder_ || error_->as<CloseForRecreating>()) return;
    trace::ConnectionClosed event;
    if (isTimeout(*error_))
        event.Trigger = "idle_timeout";
    else if (error_->is(StatelessResetError))
        event.Trigger = "stateless_reset";
    else if (error_->as<VersionNegotiationError>())
        event.Trigger = "version_mismatch";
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
    recorder_->Close();
}

} // namespace engine::quic
