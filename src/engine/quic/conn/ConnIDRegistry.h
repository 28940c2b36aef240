#pragma once
// The socket that a connection shares with others, as the connection sees it: packets find it by the IDs that it has
// registered. Called under the connection's lock.

#include "engine/quic/wire/Types.h"

#include "platform/Error.h"

#include <vector>

namespace engine::quic {

/// This base is the socket of a single connection: its ID is the empty one, and there is nothing to tell apart.
class ConnIDRegistry {
public:
    virtual ~ConnIDRegistry() = default;

    /// A new ID, whose packets arrive from now on.
    virtual platform::Result<ConnectionID> AddConnectionID() { return ConnectionID(); }
    virtual void RemoveConnectionID(const ConnectionID&) {}
    /// The connection has ended. For as long as `expiry`, packets to its IDs are answered with `closePacket` now and
    /// then; with an empty one they are only kept from being taken for somebody else's.
    virtual void ReplaceWithClosed(const std::vector<ConnectionID>&, ByteView /*closePacket*/, Duration /*expiry*/) {}

    /// What proves to the server that we have forgotten the connection with this ID.
    virtual StatelessResetToken GetStatelessResetToken(const ConnectionID&) { return {}; }

    /// A datagram that ends with this token proves that the server has forgotten the connection.
    virtual void AddResetToken(const StatelessResetToken&) {}
    virtual void RemoveResetToken(const StatelessResetToken&) {}
};

} // namespace engine::quic
