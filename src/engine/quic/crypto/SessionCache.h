#pragma once
// TLS sessions that are kept so that a later connection to the same server can resume them, and send data before
// the handshake is complete.

#include "engine/quic/wire/Types.h"

#include <optional>

namespace engine::quic {

struct StoredSession {
    Bytes tls;                       // as the TLS library writes it; a secret
    Bytes data;                      // the server's limits, for early data
    std::vector<Bytes> certificates; // the server's, which it does not send again
};

/// Called under the lock of whatever connection needs it.
class SessionCache {
public:
    virtual ~SessionCache() = default;
    virtual std::optional<StoredSession> Get(const std::string& serverName) = 0;
    virtual void Put(const std::string& serverName, StoredSession session) = 0;
};

} // namespace engine::quic
