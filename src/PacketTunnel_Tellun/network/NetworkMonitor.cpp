#include "PacketTunnel_Tellun/network/NetworkMonitor.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/network/NetworkInfo.h"
#include "platform/network/PathMonitor.h"

#include <mutex>

namespace kestovane {

using platform::PathMonitor;

struct NetworkMonitor::State {
    State(std::weak_ptr<NetworkMonitorDelegate> delegate, std::shared_ptr<TunnelPreferences> preferences,
          bool ignoresOtherInterfaceChanges)
        : delegate(std::move(delegate)), tunnelPreferences(std::move(preferences)),
          history(ignoresOtherInterfaceChanges) {}

    const std::weak_ptr<NetworkMonitorDelegate> delegate;
    const std::shared_ptr<TunnelPreferences> tunnelPreferences;

    // Held for a whole update, so that `stop` falls before or after it; recursive, as the delegate may stop.
    mutable std::recursive_mutex mutex;
    NetworkHistory history;
    unsigned run = 0; // tells an update that was late for a stop
    std::unique_ptr<PathMonitor> monitor;

    platform::Queue queue{"net.monitor.queue"};

    void processPathUpdate(const platform::NetworkPath& path) {
        const NetworkInfo next(path);
        const NetworkHistory::Change change = history.add(next);
        tell(&NetworkMonitorDelegate::handleNetworkPathUpdate);
        if (change.isLost) {
            logTunnel("🔴 Network connectivity lost");
            tell(&NetworkMonitorDelegate::handleNetworkLost);
        }
        if (change.isRestored) {
            logTunnel("🟢 Network connectivity restored");
            tell(&NetworkMonitorDelegate::handleNetworkRestored);
        }
        if (change.replaced) {
            logTunnel("🔄 Real network change detected");
            if (change.replaced->interfaceType && next.interfaceType)
                logTunnel("Interface change: {} -> {}", nameOf(*change.replaced->interfaceType),
                          nameOf(*next.interfaceType));
            tell(&NetworkMonitorDelegate::handleNetworkChange);
        }
    }

    void tell(void (NetworkMonitorDelegate::*what)()) {
        if (auto existing = delegate.lock()) (*existing.*what)();
    }
};

NetworkMonitor::NetworkMonitor(std::weak_ptr<NetworkMonitorDelegate> delegate,
                               std::shared_ptr<TunnelPreferences> tunnelPreferences, bool ignoresOtherInterfaceChanges)
    : state_(std::make_shared<State>(std::move(delegate), std::move(tunnelPreferences), ignoresOtherInterfaceChanges)) {
    start();
}

NetworkMonitor::~NetworkMonitor() { stop(); }

void NetworkMonitor::start() {
    std::lock_guard guard(state_->mutex);
    if (state_->monitor) return;
    auto monitor = PathMonitor::start(
        state_->queue, [weak = std::weak_ptr(state_), run = ++state_->run](const platform::NetworkPath& path) {
            auto state = weak.lock();
            if (!state) return;
            std::lock_guard guard(state->mutex);
            if (state->monitor && state->run == run) state->processPathUpdate(path);
        });
    if (!monitor) return logTunnelError("Network monitoring failed: {}", monitor.error().text());
    state_->monitor = std::move(*monitor);
    logTunnel("Network monitoring started");
}

void NetworkMonitor::stop() {
    std::lock_guard guard(state_->mutex);
    if (!state_->monitor) return;
    state_->monitor.reset();
    state_->history.reset();
    logTunnel("Network monitoring stopped");
}

std::optional<platform::NetworkPath> NetworkMonitor::currentPath() const {
    std::lock_guard guard(state_->mutex);
    return state_->monitor ? std::optional(state_->monitor->currentPath()) : std::nullopt;
}

} // namespace kestovane
