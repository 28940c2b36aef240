/*
 * Compares fingerprints of the network to tell when a session must be reconnected. In a session
 * update measures against known_, which beginSession sets; in a pause updateInPause measures
 * against inPause_, which beginPause clears.
 */
#include "PacketTunnel_Tellun/network/PhysicalNetwork.h"

#include "PacketTunnel_Tellun/LogTunnel.h"

#include <utility>

namespace kestovane {

bool PhysicalNetwork::update(const Current& current) {
    if (!current) {
        logTunnel("No physical network, waiting");
        isWaiting_ = true;
        return false;
    }
    // Cleared before the comparison, so that a return on another network doesn't leave the flag
    // set for the next update.
    const bool wasWaiting = std::exchange(isWaiting_, false);
    if (known_ && !isKnown(*current)) {
        // The session that follows takes note of it, and measures the link anew.
        logTunnel("Network changed from {} to {}, reconnecting", known_->description(), current->description());
        return true;
    }
    // A router still unresolved must not replace one already identified.
    if (!known_ || current->gateway.identity) known_ = current;
    if (wasWaiting) logTunnel("Network {} is back, reconnecting", current->description());
    return wasWaiting;
}

bool PhysicalNetwork::beginSession(const Current& current) {
    // Must come before known_ is replaced, or the network would be compared with itself.
    const bool same = current && isKnown(*current);
    // The one that is known may know more about the same router.
    if (current && !(same && !current->gateway.identity)) known_ = current;
    logTunnel("Network: {}, same as before: {}", current ? current->description() : "nil", same);
    return same;
}

bool PhysicalNetwork::updateInPause(const Current& current) {
    if (!current) return false;
    // The first network of a pause has nothing to differ from. A loss in between keeps inPause_,
    // so another network after it still counts.
    const bool isAnother = inPause_ && !inPause_->isSameNetwork(*current);
    inPause_ = current;
    if (isAnother) logTunnel("Network changed to {} in the pause", current->description());
    return isAnother;
}

} // namespace kestovane
