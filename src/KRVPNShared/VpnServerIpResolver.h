#pragma once

#include "platform/Context.h"

#include <string>
#include <vector>

namespace kestovane {

/// Finds a VPN server's IPv4 addresses by asking public DNS servers, and one of the network's own. Any thread.
class VpnServerIpResolver {
public:
    using Addresses = std::vector<std::string>;

    /// Three. The network's first server that isn't among the public ones takes the last one's place.
    Addresses getDnsServers() const;

    /// None when the lookup fails, or takes longer than `timeout` seconds; blocks meanwhile.
    Addresses resolveServerIps(const std::string& host, double timeout,
                               const platform::Context& context = platform::Context()) const;
};

} // namespace kestovane
