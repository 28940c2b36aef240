/*
 * Lists the machine's interfaces over netlink and keeps the indexes of those whose kind leads into
 * a tunnel.
 */
#include "platform/host/TunnelDevices.h"

#include "platform/network/Netlink.h"

#include <algorithm>

namespace platform::host {

Result<std::set<int>> tunnelDevices() {
    auto socket = netlink::connect();
    if (!socket) return fail(socket.error());
    auto links = netlink::listInterfaces(*socket);
    if (!links) return fail(links.error());
    std::set<int> devices;
    netlink::each<rtnl_link>(*links, [&](rtnl_link* link) {
        const char* kind = rtnl_link_get_type(link);
        // Interfaces without a kind, such as plain hardware ones, give null here and are passed
        // over before the comparison.
        if (kind && std::ranges::count(tunnelKinds, kind)) devices.insert(rtnl_link_get_ifindex(link));
    });
    return devices;
}

} // namespace platform::host
