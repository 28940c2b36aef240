#pragma once
// Address tokens of a server: a client that comes back with one has shown before that it receives what is sent to its
// address. Safe on any thread.

#include "engine/quic/wire/Errors.h"
#include "platform/SocketAddress.h"

namespace engine::quic {

using TokenProtectorKey = std::array<std::uint8_t, 32>;

class TokenGenerator {
public:
    explicit TokenGenerator(const TokenProtectorKey& key, const platform::Clock& clock = platform::Clock::system())
        : key_(key), clock_(clock) {}

    /// For a NEW_TOKEN frame. Nobody without the key can read or change it.
    Result<Bytes> NewToken(const platform::SocketAddress& remote, Duration rtt) const;
    /// For peers that are reached by other means than UDP.
    Result<Bytes> NewToken(const std::string& remote, Duration rtt) const;

private:
    Result<Bytes> newToken(ByteView remote, Duration rtt) const;

    const TokenProtectorKey key_;
    const platform::Clock& clock_;
};

} // namespace engine::quic
