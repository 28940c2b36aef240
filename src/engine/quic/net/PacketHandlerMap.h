#pragma once
// Which connection a datagram is for: by its connection ID or, when the server has forgotten the connection, by the
// token at the datagram's end. Connections that have ended are answered for a while. Safe from any thread.

#include "engine/quic/net/RawConn.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace engine::quic {

/// A connection, as its transport sees it.
class packetHandler {
public:
    virtual ~packetHandler() = default;
    /// On the transport's thread: must not wait.
    virtual void handlePacket(receivedPacket packet) = 0;
    /// Ends the connection without a word to the server. Doesn't wait.
    virtual void destroy(const platform::Error& error) = 0;
    /// Returns once it has ended.
    virtual void waitForEnd() = 0;
};

/// Stands in for a connection that has ended: answers the 1st, 2nd, 4th, 8th … of the server's late packets with the
/// datagram that closed it. With no such datagram it only keeps them from being taken for somebody else's.
struct closedConn {
    std::vector<ConnectionID> ids;
    Bytes closePacket;
    SocketAddress remote;
    std::atomic<std::uint32_t> counter = 0;
};

class PacketHandlerMap {
public:
    explicit PacketHandlerMap(Logger logger) : logger_(std::move(logger)) {}

    /// False when the ID is taken, or the map closed.
    bool Add(const ConnectionID& id, std::weak_ptr<packetHandler> handler);
    void Remove(const ConnectionID& id);
    void AddResetToken(const StatelessResetToken& token, std::weak_ptr<packetHandler> handler);
    void RemoveResetToken(const StatelessResetToken& token);
    void ReplaceWithClosed(std::shared_ptr<closedConn> closed);
    /// Forgets IDs that nobody has taken again.
    void RemoveClosed(const closedConn& closed);

    /// Hands the packet to its connection; false when nobody has this ID. `answer` sends what a closed one has to
    /// say.
    bool Handle(const ConnectionID& id, receivedPacket& packet, const std::function<void(ByteView)>& answer);
    /// The connection that the server has forgotten, if a datagram with this end says so.
    std::shared_ptr<packetHandler> FindByResetToken(ByteView token);

    /// Takes no more connections, and returns those that live.
    std::vector<std::shared_ptr<packetHandler>> Close();

private:
    struct Entry {
        std::weak_ptr<packetHandler> handler;
        std::shared_ptr<closedConn> closed; // in its place
    };

    const Logger logger_;
    std::mutex mutex_;
    std::map<ConnectionID, Entry> handlers_;
    std::map<StatelessResetToken, std::weak_ptr<packetHandler>> resetTokens_;
    bool isClosed_ = false;
};

} // namespace engine::quic
