#pragma once

#include "platform/IpPrefix.h"
#include "platform/tunnel/NetworkSettings.h"

#include <map>
#include <vector>

namespace platform::host {

/// Where a tunnel's settings send packets, by destination; the longest prefix counts. All else goes as without it.
struct RoutePlan {
    enum class Way {
        tunnel,
        beside,  // as without the tunnel
        nowhere, // programs are told at once that there is no way
    };
    std::vector<IpPrefix> addresses; // the tunnel's own
    std::map<IpPrefix, Way> routes;

    static Result<RoutePlan> from(const tunnel::NetworkSettings&);

    /// Whether the internet is the tunnel's, but for small exceptions.
    bool takesEverything() const;

    /// With the networks that the machine is directly connected to: private ones stay in reach, except where the tunnel
    /// has a network of its own. Whoever runs a network chooses its addresses, so a public one could draw anybody's
    /// traffic out of the tunnel.
    std::map<IpPrefix, Way> routesBeside(const std::vector<IpPrefix>& links) const;
};

} // namespace platform::host
