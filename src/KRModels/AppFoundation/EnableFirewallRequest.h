#pragma once

#include <functional>
#include <string>
#include <vector>

namespace kestovane {

/// Asks the packet filter to let nothing out but the VPN.
struct EnableFirewallRequest {
    std::vector<std::string> serverIps;      // of the VPN
    std::vector<std::string> interfaceNames; // that the rules cover
    bool allowDns = false;
    bool flush = false; // drops the rules that are there first
    bool webContentBlockerEnabled = false;
    std::function<void()> onFail; // may be empty
};

} // namespace kestovane
