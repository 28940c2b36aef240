#pragma once
// A VPN profile of the system, as the programs that install and watch it see it.

#include "platform/tunnel/ProviderProtocol.h"

#include <variant>

namespace platform::tunnel {

/// The system's own IPsec client.
struct IpsecProtocol {
    std::optional<std::string> localIdentifier;
};
/// Any other client.
struct ForeignProtocol {};
using ProtocolConfiguration = std::variant<ProviderProtocol, IpsecProtocol, ForeignProtocol>;

enum class VpnStatus { invalid, disconnected, connecting, connected, reasserting, disconnecting };

/// The connection of a profile. Any thread may ask for its status, which changes at any moment.
class VpnConnection {
public:
    virtual ~VpnConnection() = default;
    virtual VpnStatus status() const = 0;
};

/// What makes the system connect by itself.
enum class OnDemandRule {
    connect, // on every network
};

struct VpnProfile {
    std::optional<ProtocolConfiguration> protocolConfiguration;
    bool isOnDemandEnabled = false;
    VpnStatus status = VpnStatus::invalid;
};

} // namespace platform::tunnel
