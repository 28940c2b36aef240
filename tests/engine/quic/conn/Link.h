#pragma once
// A connection and a scripted server on a clock that the test moves.

#include "engine/quic/conn/Connection.h"
#include "engine/quic/support/ScriptedServer.h"

#include <gmock/gmock.h>

namespace engine::quic {

using namespace std::chrono_literals;

struct Link {
    Time now = Time(1h);
    Config config;
    Version version = Version::V1;
    bool versionNegotiated = false;
    bool allow0RTT = false;
    Logger logger;
    ScriptedServer server;
    std::unique_ptr<Connection> client;
    std::vector<Bytes> lastSent;  // of the last call of `flush`
    Time lastReceived = noTime;   // by the client

    /// Begins the handshake; `connect` completes it and leaves nothing to be sent.
    void dial() {
        client = *Connection::create({.config = populateConfig(config),
                                      .tls = clientTlsSettings(),
                                      .version = version,
                                      .versionNegotiated = versionNegotiated,
                                      .allow0RTT = allow0RTT,
                                      .dontFragment = true,
                                      .logger = logger},
                                     now);
    }
    void toClient(Bytes datagram) {
        lastReceived = now;
        client->receive({.data = std::move(datagram), .ecn = ECN::NotECT, .rcvTime = now});
    }
    void toClient(const std::vector<Bytes>& datagrams) {
        for (const Bytes& datagram : datagrams) toClient(datagram);
    }
    /// What the client sends now, without the server's hearing of it.
    std::vector<Bytes> flush() {
        lastSent.clear();
        while (auto datagram = client->nextDatagram(now)) lastSent.push_back(std::move(datagram->data));
        return lastSent;
    }
    /// The same, and the server reads it.
    std::vector<ScriptedServer::ReceivedPacket> exchange() {
        std::vector<ScriptedServer::ReceivedPacket> packets;
        for (const Bytes& datagram : flush())
            for (auto& packet : server.receive(datagram)) packets.push_back(std::move(packet));
        return packets;
    }
    /// Moves time to the client's next deadline and lets it act.
    void sleepUntilDeadline() {
        now = std::max(now, client->nextDeadline());
        client->onTimer(now);
    }
    void connect() {
        dial();
        exchange();
        now += 10ms;
        toClient(server.answers());
        exchange();
        toClient(server.packet(EncryptionLevel::OneRTT, {HandshakeDoneFrame{}, server.ack(EncryptionLevel::OneRTT)}));
        sleepUntilDeadline();
        exchange(); // the acknowledgement
    }
    std::string error() const { return client->Error() ? client->Error()->text() : ""; }
};

/// "Initial: AckFrame, CryptoFrame"
inline std::string describe(const ScriptedServer::ReceivedPacket& packet) {
    std::vector<std::string> names;
    for (const Frame& frame : packet.frames) {
        const std::string text = String(frame);
        names.push_back(text.substr(6, text.find('{') - 6));
    }
    std::sort(names.begin(), names.end()); // packets hold them in random order
    return fmt::format("{}: {}", String(packet.level), fmt::join(names, ", "));
}

} // namespace engine::quic
