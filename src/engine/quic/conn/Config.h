#pragma once
// The settings of a QUIC connection. Everything that is left at zero takes its default, so `Config{}` will do.

#include "engine/quic/crypto/SessionCache.h"
#include "engine/quic/wire/Errors.h"
#include "engine/quic/wire/Trace.h"

#include <functional>
#include <memory>

namespace engine::quic {

/// What a server's NEW_TOKEN frame gave us for the next connection, with the round-trip time of that moment.
struct ClientToken {
    Bytes data;
    Duration rtt{};
};
/// Keeps tokens by server name. Called under the lock of whatever connection needs it.
class TokenStore {
public:
    virtual ~TokenStore() = default;
    /// Each token is good for one connection.
    virtual std::optional<ClientToken> Pop(const std::string& key) = 0;
    virtual void Put(const std::string& key, ClientToken token) = 0;
};

class Connection;

struct Config {
    std::vector<Version> Versions;   // in order of preference; 1, then 2
    Duration HandshakeIdleTimeout{}; // 5 s without a packet; the whole handshake may take twice as long
    Duration MaxIdleTimeout{};       // 30 s
    std::uint64_t InitialStreamReceiveWindow = 0;     // 512 KiB
    std::uint64_t MaxStreamReceiveWindow = 0;         // 6 MiB
    std::uint64_t InitialConnectionReceiveWindow = 0; // 768 KiB
    std::uint64_t MaxConnectionReceiveWindow = 0;     // 15 MiB
    /// May refuse a larger window for all of a connection's data together; all are allowed without it.
    std::function<bool(const Connection&, ByteCount newSize)> AllowConnectionWindowIncrease;
    std::int64_t MaxIncomingStreams = 0;    // 100; none when negative
    std::int64_t MaxIncomingUniStreams = 0; // 100; none when negative
    Duration KeepAlivePeriod{};             // no keep-alive
    std::uint16_t InitialPacketSize = 0;    // 1280
    bool DisablePathMTUDiscovery = false;
    std::shared_ptr<quic::TokenStore> TokenStore; // none: tokens are not kept
    std::shared_ptr<SessionCache> Sessions;       // none: every handshake is a full one
    /// Called for each connection with the ID that its first packets go to; null: no trace of this one.
    std::function<std::shared_ptr<Trace>(const ConnectionID&)> Tracer;
    bool EnableDatagrams = false;
    bool EnableStreamResetPartialDelivery = false;
};

/// Fails for a version that isn't supported.
Result<> validateConfig(const Config& config);
/// A completed copy, brought within the protocol's limits.
Config populateConfig(Config config);

} // namespace engine::quic
