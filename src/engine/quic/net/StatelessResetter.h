#pragma once
// The tokens that prove to a peer that we have forgotten a connection (RFC 9000, section 10.3.2): the same key gives
// the same token for the same connection ID, without a memory. Safe from any thread.

#include "engine/quic/wire/Types.h"

#include "platform/Error.h"

#include <optional>

namespace engine::quic {

using StatelessResetKey = std::array<std::uint8_t, 32>;

class StatelessResetter {
public:
    /// Without a key it takes a random one, whose tokens mean nothing to anybody later.
    static platform::Result<StatelessResetter> create(const std::optional<StatelessResetKey>& key);

    StatelessResetToken GetStatelessResetToken(const ConnectionID& id) const;

private:
    explicit StatelessResetter(const StatelessResetKey& key) : key_(key) {}
    StatelessResetKey key_;
};

} // namespace engine::quic
