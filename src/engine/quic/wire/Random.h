#pragma once
// Random numbers and connection IDs from the system's cryptographic source.

#include "engine/quic/wire/Errors.h"

#include <functional>

namespace engine::quic {

/// Even numbers below a limit. Tests hand in a source of their own: one that gives 32 random bits.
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

/// Random connection IDs of one length, 20 at the most.
struct DefaultConnectionIDGenerator {
    int ConnLen = 0;
    Result<ConnectionID> GenerateConnectionID() const;
    int ConnectionIDLen() const { return ConnLen; }
};

} // namespace engine::quic
