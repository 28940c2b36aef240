#pragma once

#include "platform/network/NetworkPath.h"

#include <optional>

namespace kestovane {

/// What tells one network from another on a path.
struct NetworkInfo {
    std::optional<platform::InterfaceType> interfaceType;
    // Names of interfaces, whatever they are called here.
    std::optional<std::string> ssid;
    std::optional<std::string> cellularGeneration;
    bool isExpensive = false;
    bool isConstrained = false;
    platform::NetworkPath::Status pathStatus{};

    explicit NetworkInfo(const platform::NetworkPath&);

    bool isSatisfied() const { return pathStatus == platform::NetworkPath::Status::satisfied; }
    /// Another kind of interface, or another Wi-Fi or cellular one.
    bool isRealChange(const NetworkInfo& from, bool ignoresOtherInterfaceChanges) const;

    friend bool operator==(const NetworkInfo&, const NetworkInfo&) = default;
};

/// Tells loss, return and change of the network from mere updates of its path.
class NetworkHistory {
public:
    explicit NetworkHistory(bool ignoresOtherInterfaceChanges)
        : ignoresOtherInterfaceChanges_(ignoresOtherInterfaceChanges) {}

    struct Change {
        bool isLost = false;
        bool isRestored = false;
        std::optional<NetworkInfo> replaced; // the network that another one has taken the place of
    };
    /// The first path after the start or a reset changes nothing.
    Change add(const NetworkInfo& next);
    void reset() { last_ = lastStable_ = std::nullopt; }

private:
    const bool ignoresOtherInterfaceChanges_;
    std::optional<NetworkInfo> last_;
    std::optional<NetworkInfo> lastStable_; // what later networks are compared with
};

} // namespace kestovane
