#pragma once
// A server without sockets, time or recovery, that says exactly what a test wants: packets at any level with any
// frames, valid or not.

#include "engine/quic/crypto/CryptoSetup.h"
#include "engine/quic/streams/CryptoStream.h"
#include "engine/quic/support/ServerSsl.h"
#include "engine/quic/wire/FrameParser.h"
#include "engine/quic/wire/Header.h"
#include "engine/quic/wire/TransportParameters.h"

namespace engine::quic {

class ScriptedServer {
public:
    Version version = Version::V1;
    ConnectionID connID{Bytes{0xaa, 0xbb, 0xcc, 0xdd}};
    /// Changes what the server says about itself, before it does.
    std::function<void(TransportParameters&)> adjustParameters = [](TransportParameters&) {};
    /// Servers that share it know each other's clients.
    std::shared_ptr<SSL_CTX> tls = newServerContext(TLS_server_method());
    /// Takes early data, and lets clients come back with it.
    bool allow0RTT = false;

    struct ReceivedPacket {
        EncryptionLevel level;
        PacketNumber number;
        std::vector<Frame> frames;
        std::size_t paddingAfterAck = 0;
        Bytes token;
    };
    /// The packets of one of the client's datagrams, in order; also kept in `received`.
    std::vector<ReceivedPacket> receive(const Bytes& datagram);
    std::vector<ReceivedPacket> received;

    /// The handshake's next messages, with the acknowledgement of all that came.
    std::vector<Bytes> answers();

    /// One protected packet. Only what stands here is in it.
    struct PacketOptions {
        std::optional<PacketNumber> number{}; // the next one
        std::uint8_t extraBits = 0;           // of the first byte
        std::optional<ConnectionID> source{};
    };
    Bytes packet(EncryptionLevel level, const std::vector<Frame>& frames, const PacketOptions& options);
    Bytes packet(EncryptionLevel level, const std::vector<Frame>& frames) { return packet(level, frames, {}); }
    Bytes packetOf(EncryptionLevel level, Bytes payload, const PacketOptions& options);
    /// Acknowledges all that came at this level; left out of a packet when nothing did.
    AckFrame ack(EncryptionLevel level) const;

    const ConnectionID& originalDestConnID() const { return originalDestConnID_; }

private:
    struct Space {
        PacketNumber next = 0;
        Bytes handshake; // not sent yet
        ByteCount handshakeOffset = 0;
        std::vector<PacketNumber> received;
    };
    Space& space(EncryptionLevel level) {
        return spaces_.at(level == EncryptionLevel::OneRTT ? 2 : std::size_t(level) - 1);
    }
    const Space& space(EncryptionLevel level) const { return const_cast<ScriptedServer*>(this)->space(level); }
    void begin(const Header& first);
    void takeMessages(const CryptoFrame& frame, EncryptionLevel level);
    void handleEvents();
    std::optional<ReceivedPacket> open(const Header* header, MutableBytes packet);

    ConnectionID originalDestConnID_;
    std::array<Space, 3> spaces_;
    RTTStats rtt_;
    CryptoStreamManager cryptoStreams_{Perspective::Server};
    std::unique_ptr<CryptoSetup> cryptoSetup_;
};

} // namespace engine::quic
