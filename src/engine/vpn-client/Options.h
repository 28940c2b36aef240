#pragma once
// What a host asks of one VPN connection. The API layer builds it; the client keeps the one in force.

#include "engine/vpn-engine/crypto/AEAD.h"
#include "engine/vpn-models/TransportType.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace engine::vpn_client {

using vpn_models::TransportType;

inline constexpr int largestLinkMTU = 1500;

/// A session's routing: addresses with their prefix lengths ("10.8.0.2/16"), the server's UDP ports, the MTU.
struct TunData {
    std::string InternalAddress;
    std::string PeerAddress;
    std::vector<std::uint32_t> PeerPorts;
    std::int64_t TunMTU = 0;

    friend bool operator==(const TunData&, const TunData&) = default;
};

struct TunnelOptions {
    std::string TunName;
    std::optional<int> TunFd;
    /// Makes a tunnel device and returns its descriptor; negative on failure.
    std::function<int(const TunData&)> TunCreateCallback;

    std::string tunnelName() const { return TunName.empty() ? "utun15" : TunName; }
    bool recreateTunnel() const { return TunCreateCallback != nullptr; }
};

/// What a reconnect may change; there, an empty or zero field keeps the value in force.
struct DynamicOptions {
    std::string Username;
    std::string Password;
    std::string SelfHealingAPIAddress;
    std::string SelfHealingAPIHostname;
    int SelfhealingAPIPort = 0;
    int SelfHealingTimeout = 0;
    int SelfHealingCheckInterval = 0;
    std::string ServerHostname;
    std::string ServerAddress;
    int ServerTimeout = 0; // seconds
    TransportType Transport = TransportType::any;
    bool EnableControlTransportFallback = false;
    int LinkMTU = 0;

    int linkMTU() const { return LinkMTU > 0 ? LinkMTU : largestLinkMTU; }
    int serverTimeout() const { return ServerTimeout >= 1 ? ServerTimeout : 10; }
    int selfHealingTimeout() const { return SelfHealingTimeout >= 1 ? SelfHealingTimeout : serverTimeout(); }
    bool hasSelfHealing() const {
        return !SelfHealingAPIAddress.empty() && !SelfHealingAPIHostname.empty() && SelfhealingAPIPort != 0;
    }
};

struct Options {
    TunnelOptions Tunnel;
    DynamicOptions Dynamic;
    /// The host's hook: gets each socket to a server before it connects or binds, from any thread.
    std::function<bool(int descriptor)> ServerConnCallback;
    crypto::Algorithm EncryptionAlgorithm = crypto::Algorithm::aegis256X2;
    int WorkerCount = 0;

    int workerCount() const { return WorkerCount > 0 ? WorkerCount : 1; }

    platform::Result<> Valid() const;
    /// These options with the changes of a reconnect.
    Options Update(const DynamicOptions&) const;
};

} // namespace engine::vpn_client
