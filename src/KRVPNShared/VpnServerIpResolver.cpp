/*
 * Looks up a host through a resolver built for each call from three DNS servers.
 */
#include "KRVPNShared/VpnServerIpResolver.h"

#include "KRVPNShared/CustomDNSResolver.h"

#include <algorithm>

namespace kestovane {

VpnServerIpResolver::Addresses VpnServerIpResolver::getDnsServers() const {
    Addresses servers{"1.1.1.1", "8.8.8.8", "9.9.9.9"};
    const Addresses own = CustomDNSResolver().getDnsServers();
    const auto other = std::ranges::find_if(
        own, [&](const std::string& server) { return std::ranges::find(servers, server) == servers.end(); });
    // Replacing, not appending, keeps the list at three, which resolveServerIps() relies on when
    // it indexes it. If the network lists only public ones, nothing changes.
    if (other != own.end()) servers.back() = *other;
    return servers;
}

VpnServerIpResolver::Addresses VpnServerIpResolver::resolveServerIps(const std::string& host, double timeout,
                                                                     const platform::Context& context) const {
    const Addresses servers = getDnsServers();
    const CustomDNSResolver resolver({servers[0]}, DNS{servers[1]}, DNS{servers[2]});
    // Callers can't tell a failed lookup from an empty answer.
    return resolver.resolveIPs(host, context.withTimeout(platform::fromSeconds(timeout))).value_or(Addresses());
}

} // namespace kestovane
