#pragma once

#include "platform/network/NetworkPath.h"

#include <memory>
#include <optional>

namespace kestovane {

class TunnelPreferences;

/// Called on the monitor's own thread, under its lock: hand the work on, and wait for nothing.
class NetworkMonitorDelegate {
public:
    virtual ~NetworkMonitorDelegate() = default;

    virtual void handleNetworkLost() = 0;
    virtual void handleNetworkRestored() = 0;
    /// At every update, before the others.
    virtual void handleNetworkPathUpdate() = 0;
    /// Another kind of interface, or another Wi-Fi or cellular one; after a return it comes second.
    virtual void handleNetworkChange() = 0;
};

/// Watches the physical network while the tunnel is up, and tells the tunnel manager when it is gone, back or
/// another one. Safe from any thread; it may be stopped and released from the delegate's calls.
class NetworkMonitor {
public:
    /// Starts at once; the delegate misses no update. The preferences are only kept.
    explicit NetworkMonitor(std::weak_ptr<NetworkMonitorDelegate> delegate,
                            std::shared_ptr<TunnelPreferences> tunnelPreferences = nullptr,
                            bool ignoresOtherInterfaceChanges = false);
    ~NetworkMonitor();

    void start();
    /// Waits for the calls of an update under way; none comes afterwards. From such a call, the update's other
    /// calls still follow.
    void stop();

    /// Nothing while it is stopped.
    std::optional<platform::NetworkPath> currentPath() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace kestovane
