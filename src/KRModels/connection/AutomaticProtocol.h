/*
 * Carries a chosen protocol, transport and port together with the number of the attempt. When no
 * port is given, defaultPort supplies the one that belongs to the protocol and transport.
 */
#pragma once

#include "KRModels/connection/KRVPNProtocol.h"

namespace kestovane {

/// What the automatic mode chose. Without arguments it is the default choice.
struct AutomaticProtocol {
    KRVPNProtocol vpnProtocol = defaultVPNProtocol;
    KRVPNTransportLayer transportLayer = KRVPNTransportLayer::udp;
    // The same port that defaultPort gives for ike, the default protocol; the two have to change
    // together.
    KRVPNTransportLayerPort port = {4500};
    std::int64_t connectionAttempt = 1;
    CODING_RECORD(AutomaticProtocol, vpnProtocol, transportLayer, port, connectionAttempt)

    AutomaticProtocol() = default;
    /// On the protocol's default port.
    AutomaticProtocol(KRVPNProtocol vpnProtocol, KRVPNTransportLayer transportLayer, std::int64_t connectionAttempt)
        : AutomaticProtocol(vpnProtocol, transportLayer, defaultPort(transportLayer, vpnProtocol), connectionAttempt) {}
    // Takes the port as it is, without comparing it with the protocol. The shorter constructor
    // ends here too.
    AutomaticProtocol(KRVPNProtocol vpnProtocol, KRVPNTransportLayer transportLayer, KRVPNTransportLayerPort port,
                      std::int64_t connectionAttempt)
        : vpnProtocol(vpnProtocol), transportLayer(transportLayer), port(port), connectionAttempt(connectionAttempt) {}
};

} // namespace kestovane
