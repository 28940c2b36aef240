#pragma once

#include "platform/tunnel/VpnProfile.h"

namespace kestovane {

/// What the records of all protocols' profiles have in common.
class VPNSettings {
public:
    virtual ~VPNSettings() = default;

    std::optional<std::string> vpnServerId;
    bool isVallorinEnabled = false;
    std::vector<platform::tunnel::OnDemandRule> onDemandRules = {platform::tunnel::OnDemandRule::connect};
    static constexpr bool isOnDemandEnabled = false;

    /// "none,0,1": server, on demand, Vallorin.
    virtual std::string getSettingsString() const;
};

} // namespace kestovane
