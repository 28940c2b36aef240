#pragma once
// Random numbers and connection IDs from the system's cryptographic source.

#include "engine/quic/wire/Errors.h"

#include <functional>

namespace engine::quic {

/// Evenly distributed numbers below a limit. Tests hand in a source of their own: one that gives 32 random bits.
class Rand {
public:
    using Source = std::function<std::uint32_t()>;
    explicit Rand(Source source = {});

    /// In [0, limit); `limit` must be positive.
    std::int32_t Int31n(std::int32_t limit);

private:
    Source source_;
};

/// 8 to 20 random bytes: the destination of a client's first packet.
Result<ConnectionID> GenerateConnectionIDForInitial();

/// Chooses the IDs that an endpoint gives to its connections; all have the same length. Safe from any thread.
class ConnectionIDGenerator {
public:
    virtual ~ConnectionIDGenerator() = default;
    virtual Result<ConnectionID> GenerateConnectionID() const = 0;
    virtual int ConnectionIDLen() const = 0;
};

/// Random ones, 20 bytes long at the most.
class DefaultConnectionIDGenerator final : public ConnectionIDGenerator {
public:
    explicit DefaultConnectionIDGenerator(int connLen) : ConnLen(connLen) {}
    Result<ConnectionID> GenerateConnectionID() const override;
    int ConnectionIDLen() const override { return ConnLen; }

private:
    const int ConnLen;
};

} // namespace engine::quic
