/*
 * Sorts the states of the connection manager into groups, so that callers ask about a group rather
 * than list states themselves.
 */
#include "KRModels/connection/VpnConnectionManagerState.h"

namespace kestovane {

using enum VpnConnectionManagerState;

const std::vector<VpnConnectionManagerState>& transitionalStates() {
    // Built at the first call and kept until the program ends, so the returned reference stays
    // valid.
    static const std::vector states = {vpnProfileConnecting,  vpnProfileDisconnecting, vpnProfileReaserting,
                                       autoprotocolIsRunning, changingProtocol,        changingProtocolToAuto};
    return states;
}

bool isPaused(VpnConnectionManagerState state) {
    return state == pausedConnection || state == pausedConnectionOnTrustedNetwork;
}

bool isTunnelAlreadyUp(VpnConnectionManagerState state) {
    // A paused connection counts as up, and `vpnProfileReaserting` is in this group and among the
    // transitional states too.
    return state == vpnProfileReaserting || state == vpnProfileConnected || isPaused(state);
}

} // namespace kestovane
