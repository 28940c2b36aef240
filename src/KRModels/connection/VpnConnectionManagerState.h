#pragma once
// What the application's connection manager is doing, and why it may have failed.

#include "coding/Enum.h"

namespace kestovane {

CODING_ENUM_NAMES(VpnConnectionManagerState, resolveServer, createAndSaveProfileConfig, vpnProfileConnecting,
                  vpnProfileDisconnecting, vpnProfileReaserting, vpnProfileDisconnected, vpnProfileConnected,
                  autoprotocolIsRunning, changingProtocol, changingProtocolToAuto, pausedConnection,
                  pausedConnectionOnTrustedNetwork, changingConnectOnDemandRules)

/// Those that lead to another state by themselves.
const std::vector<VpnConnectionManagerState>& transitionalStates();
bool isPaused(VpnConnectionManagerState);
bool isTunnelAlreadyUp(VpnConnectionManagerState);

struct VPNConnectionError {
    CODING_NESTED_ENUM_NAMES(Kind, profileValidationFailed, otherVpnDetected, networkNotReachable, userUnauthorize,
                             resolveVpnServerError, emptyCredentials, userRetryIntent, waitConnectingStatusTimeout,
                             unknown, needAppRestart, couldNotFetchManager, extensionDisabled)
    using enum Kind;

    Kind kind = unknown;
    std::string reason = {}; // of `profileValidationFailed`
    friend bool operator==(const VPNConnectionError&, const VPNConnectionError&) = default;
};

} // namespace kestovane
