/*
 * Translates a rule's way into protocol, transport and port, and holds the built-in rules. For the
 * ordinary ways the port follows from the other two answers; the blocked-port ways bring their
 * own.
 */
#include "KRModels/connection/AutoprotocolRule.h"

#include "KRModels/AppFoundation/Constants.h"

namespace kestovane {

using enum AutoprotocolRule::Way;

KRVPNProtocol AutoprotocolRule::vpnProtocol() const {
    switch (way) {
    case ike: return KRVPNProtocol::ike;
    case wireGuard: return KRVPNProtocol::wireGuard;
    case tellun: return KRVPNProtocol::tellun;
    // Both OpenVPN ways and both blocked-port ways end here, and so would a new way without a case
    // of its own.
    default: return KRVPNProtocol::openVPN;
    }
}

TransportProtocol AutoprotocolRule::transportProtocol() const {
    bool isTcp = way == openVpnTcp || way == blockPortModeOne || way == blockPortModeTwo;
    return isTcp ? TransportProtocol::tcp : TransportProtocol::udp;
}

std::uint16_t AutoprotocolRule::port() const {
    switch (way) {
    case blockPortModeOne: return Constants::VPN::openTcpBlockedPortsModeOne;
    case blockPortModeTwo: return Constants::VPN::openTcpBlockedPortsModeTwo;
    // For openVpnTcp the transport is tcp and the protocol openVPN, which makes 7443.
    default: return defaultPort(legacyTransportLayer(transportProtocol()), vpnProtocol()).port;
    }
}

// The numbers are tries, priority and seconds. Sorted by priority, the order is tellun, wireGuard,
// ike, openVpn, openVpnTcp, which is not the order of the cases.
AutoprotocolRule rule(DefaultAutoprotocolRules which) {
    switch (which) {
    case DefaultAutoprotocolRules::tellun: return {tellun, 2, 1, 10};
    case DefaultAutoprotocolRules::ike: return {ike, 2, 3, 30};
    case DefaultAutoprotocolRules::openVpn: return {openVpn, 2, 4, 30};
    case DefaultAutoprotocolRules::openVpnTcp: return {openVpnTcp, 2, 5, 30};
    case DefaultAutoprotocolRules::wireGuard: return {wireGuard, 2, 2, 10};
    }
    return {};
}

// Priorities start at 1 again, so they rank these two rules only against each other.
AutoprotocolRule rule(BlockedPortAutoprotocolRules which) {
    bool isFirst = which == BlockedPortAutoprotocolRules::blockPortModeOne;
    return isFirst ? AutoprotocolRule{blockPortModeOne, 1, 1, 20} : AutoprotocolRule{blockPortModeTwo, 1, 2, 20};
}

} // namespace kestovane
