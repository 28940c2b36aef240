#pragma once

#include "KRModels/connection/KRVPNProtocol.h"

namespace kestovane {

/// A way to connect that is blocked.
struct BlockedProtocol {
    KRVPNProtocol vpnProtocol;
    KRVPNTransportLayer transportLayer;
    KRVPNTransportLayerPort port;

    /// Without a port it is the protocol's default one.
    BlockedProtocol(KRVPNProtocol vpnProtocol, KRVPNTransportLayer transportLayer,
                    std::optional<KRVPNTransportLayerPort> port = {})
        : vpnProtocol(vpnProtocol), transportLayer(transportLayer),
          port(port.value_or(defaultPort(transportLayer, vpnProtocol))) {}
};

} // namespace kestovane
