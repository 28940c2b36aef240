/*
 * Compares networks in two degrees: strictly by the defaulted equality, and loosely by
 * `isSameNetwork`, which forgives a router identity that is missing on either side.
 */
#include "KRVPNTellunShared/NetworkFingerprint.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace kestovane {

// Sorting makes equality independent of the order in which addresses are given: b, a equals a, b.
NetworkFingerprint::Host::Host(std::string name, std::vector<std::string> list)
    : interfaceName(std::move(name)), addresses(std::move(list)) {
    std::sort(addresses.begin(), addresses.end());
}

// Not transitive: hashes X and Y both match an unresolved router at their address, but not each
// other.
bool NetworkFingerprint::Gateway::isSameRouter(const Gateway& other) const {
    return address == other.address && (!identity || !other.identity || identity == other.identity);
}

bool NetworkFingerprint::isSameNetwork(const NetworkFingerprint& other) const {
    return host == other.host && gateway.isSameRouter(other.gateway);
}

std::string NetworkFingerprint::description() const {
    return fmt::format("{} {} via {} (router {})", host.interfaceName, fmt::join(host.addresses, ","), gateway.address,
                       gateway.identity ? gateway.identity->hash : "unresolved");
}

} // namespace kestovane
