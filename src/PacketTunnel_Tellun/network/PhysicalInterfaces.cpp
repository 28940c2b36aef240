/*
 * Filters the configuration's interfaces and sorts the rest by a list of favourite names, built
 * from the path and the primary interface.
 */
#include "PacketTunnel_Tellun/network/PhysicalInterfaces.h"

#include <algorithm>

namespace kestovane {

using platform::InterfaceType;
using platform::NetworkInterface;

namespace {

// Interfaces of other types don't become favourites through the path, but one may still do so as
// the primary.
bool isPreferred(InterfaceType type) {
    return type == InterfaceType::wifi || type == InterfaceType::cellular || type == InterfaceType::wiredEthernet;
}

} // namespace

std::vector<NetworkInterface> orderedPhysicalInterfaces(const platform::NetworkConfiguration& configuration,
                                                        const std::optional<platform::NetworkPath>& path,
                                                        std::optional<int> addressFamily) {
    std::vector<std::string> favourites;
    if (path)
        for (const auto& interface : path->availableInterfaces)
            if (isPreferred(interface.type) && path->usesInterfaceType(interface.type))
                favourites.push_back(interface.name);
    // Comes last, so those of the path outrank it. If it is among them already, the search below
    // finds its earlier place.
    if (configuration.primaryInterface) favourites.push_back(*configuration.primaryInterface);

    std::vector<NetworkInterface> ordered;
    for (const NetworkInterface& interface : configuration.interfaces)
        if (interface.isPhysical() && interface.isUp && (!addressFamily || interface.hasAddress(*addressFamily)))
            ordered.push_back(interface);
    auto rank = [&](const NetworkInterface& interface) {
        // A name that isn't a favourite gets the list's length: with two favourites these rank 0
        // and 1, all others 2.
        auto place = std::find(favourites.begin(), favourites.end(), interface.name) - favourites.begin();
        return std::pair(place, interface.type == InterfaceType::cellular);
    };
    // Stable, so equals keep the configuration's order.
    std::stable_sort(ordered.begin(), ordered.end(), [&](auto& a, auto& b) { return rank(a) < rank(b); });
    return ordered;
}

} // namespace kestovane
