#pragma once
// A UDP socket for QUIC connections: starts them, hands every datagram to the one it belongs to, and answers for
// those that have ended. Safe from any thread.
//
//     auto transport = Transport::create(std::move(socket), {});
//     auto conn = (*transport)->Dial(context, address, "vpn.example", tls);
//
// It lives as long as somebody needs it: its owner, its connections, or the late packets of one of them.

#include "engine/quic/net/Conn.h"
#include "engine/quic/net/PacketHandlerMap.h"
#include "engine/quic/net/StatelessResetter.h"
#include "engine/quic/wire/Random.h"
#include "platform/Queue.h"

namespace engine::quic {

/// What a transport that was closed says; wraps the cause, if there is one.
extern const platform::Error errTransportClosed;

class Transport : public std::enable_shared_from_this<Transport> {
public:
    struct Settings {
        int ConnectionIDLength = 0; // up to 20; 0 stands for 4
        /// In place of random IDs of that length.
        std::shared_ptr<const quic::ConnectionIDGenerator> ConnectionIDGenerator{};
        /// With it, peers of connections that an earlier process had are told that these are gone.
        std::optional<quic::StatelessResetKey> StatelessResetKey{};
        std::shared_ptr<Recorder> Tracer{}; // learns of dropped datagrams, on the transport's thread
    };
    /// Takes over an IPv4 or IPv6 UDP socket.
    static Result<std::shared_ptr<Transport>> create(platform::Descriptor socket, Settings settings);
    ~Transport();

    /// Connects, and returns once the handshake is complete. `context` bounds only that. Without a server name in
    /// `tls`, the one of `host` ("name" or "name:port") counts or, when that is empty, the address.
    Result<std::shared_ptr<Conn>> Dial(const platform::Context& context, const SocketAddress& remote,
                                       const std::string& host, platform::http::TlsSettings tls, Config config = {});
    /// Returns as soon as data can be sent: at once when `config` has a session that allows early data.
    Result<std::shared_ptr<Conn>> DialEarly(const platform::Context& context, const SocketAddress& remote,
                                            const std::string& host, platform::http::TlsSettings tls,
                                            Config config = {});

    /// Sends one datagram that belongs to no connection.
    Result<> WriteTo(ByteView data, const SocketAddress& remote) const;

    /// Ends all connections without a word to their servers, and returns once they have.
    void Close();

    // For the connections.
    const RawConn& socket() const { return conn_; }
    const StatelessResetter& resetter() const { return statelessResetter_; }
    PacketHandlerMap& handlers() { return handlers_; }
    /// A new ID, whose packets go to `handler` from now on.
    Result<ConnectionID> addConnectionID(std::weak_ptr<packetHandler> handler);
    /// See ConnIDRegistry.
    void replaceWithClosed(const std::vector<ConnectionID>& ids, ByteView closePacket, const SocketAddress& remote,
                           Duration expiry);

private:
    Transport(RawConn conn, Settings settings, StatelessResetter resetter);
    Result<std::shared_ptr<Conn>> dial(const platform::Context& context, const SocketAddress& remote,
                                       const std::string& host, platform::http::TlsSettings tls, Config config,
                                       bool early);
    void close(const platform::Error& error);
    void listen();
    void handlePacket(receivedPacket packet);
    bool maybeHandleStatelessReset(ByteView datagram);
    void sendStatelessReset(const receivedPacket& packet, const ConnectionID& id) const;
    void drop(const receivedPacket& packet, std::string_view trigger, std::string_view packetType = "") const;

    const RawConn conn_;
    const Settings settings_;
    const StatelessResetter statelessResetter_;
    const Logger logger_;
    PacketHandlerMap handlers_;
    std::mutex mutex_;
    std::optional<platform::Error> closeErr_; // under mutex_
    platform::Queue queue_; // reads the socket, and never holds the transport; what comes after it ends first
    platform::Source reading_; // touched only there
};

} // namespace engine::quic
