#pragma once

#include "KRVPNTellunShared/NetworkFingerprint.h"

namespace kestovane {

/// The physical network that the session runs over, as far as it is known. For one thread at a time.
class PhysicalNetwork {
public:
    using Current = std::optional<NetworkFingerprint>; // nothing while there is none

    /// What the machine has now. True when the session must be reconnected: it's another network, or the same again
    /// after a time without any.
    bool update(const Current&);
    /// A session begins now, on this network; whether it's the same as before.
    bool beginSession(const Current&);
    void beginPause() {
        isWaiting_ = false;
        inPause_.reset();
    }
    /// What the machine has now, in a pause; whether it's another than before in the same pause.
    bool updateInPause(const Current&);

private:
    bool isKnown(const NetworkFingerprint& current) const { return known_ && known_->isSameNetwork(current); }

    Current known_; // of the last session
    bool isWaiting_ = false;
    Current inPause_;
};

} // namespace kestovane
