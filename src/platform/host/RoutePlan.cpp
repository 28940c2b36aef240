/*
 * Turns a tunnel's settings into host addresses and a map from prefix to way, and answers
 * questions from that map. The order of filling decides: excluded routes overwrite equal included
 * ones, while the link-local block and the DNS servers only add what isn't there yet. The directly
 * connected networks are merged into a copy, so the plan itself stays as built.
 */
#include "platform/host/RoutePlan.h"

#include <algorithm>
#include <netinet/in.h>

namespace platform::host {

namespace {

/// An address that means something on one network only.
bool isPrivate(const IpPrefix& network) {
    static const auto blocks = [] {
        std::vector<IpPrefix> blocks;
        for (const char* text :
             {"10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "169.254.0.0/16", "fc00::/7", "fe80::/10"})
            blocks.push_back(*IpPrefix::parse(text));
        return blocks;
    }();
    return std::ranges::any_of(blocks, [&](const IpPrefix& block) { return block.contains(network); });
}

// "0.0.0.0/1" and "128.0.0.0/1" are another way to write the default route.
constexpr int longestDefaultRoute = 1;

} // namespace

Result<RoutePlan> RoutePlan::from(const tunnel::NetworkSettings& settings) {
    RoutePlan plan;
    std::optional<Error> error;
    // Remembers the first prefix that fails and goes on with the others; the plan is then dropped
    // as a whole at the end.
    auto take = [&](Result<IpPrefix> prefix, auto&& use) {
        if (prefix)
            use(*prefix);
        else if (!error)
            error = prefix.error();
    };
    auto route = [&](Way way) { return [&plan, way](const IpPrefix& prefix) { plan.routes[prefix.block()] = way; }; };
    auto address = [&](IpPrefix prefix) {
        // Alone in its block: the kernel removes addresses of one block together.
        prefix.length = prefix.bits();
        plan.addresses.push_back(prefix);
    };

    if (const auto& ipv4 = settings.ipv4) {
        if (ipv4->addresses.size() != ipv4->subnetMasks.size()) return fail("an IPv4 address without its mask");
        for (std::size_t i = 0; i < ipv4->addresses.size(); ++i)
            take(IpPrefix::ipv4(ipv4->addresses[i], ipv4->subnetMasks[i]), address);
        // Without an address of its own the tunnel can't carry this family. Its included routes
        // then refuse packets instead of letting them out beside.
        const Way way = ipv4->addresses.empty() ? Way::nowhere : Way::tunnel;
        for (const auto& r : ipv4->includedRoutes) take(IpPrefix::ipv4(r.destination, r.subnetMask), route(way));
        for (const auto& r : ipv4->excludedRoutes)
            take(IpPrefix::ipv4(r.destination, r.subnetMask), route(Way::beside));
    }
    if (const auto& ipv6 = settings.ipv6) {
        if (ipv6->addresses.size() != ipv6->prefixLengths.size()) return fail("an IPv6 address without its length");
        for (std::size_t i = 0; i < ipv6->addresses.size(); ++i)
            take(IpPrefix::ipv6(ipv6->addresses[i], ipv6->prefixLengths[i]), address);
        const Way way = ipv6->addresses.empty() ? Way::nowhere : Way::tunnel;
        for (const auto& r : ipv6->includedRoutes) take(IpPrefix::ipv6(r.destination, r.prefixLength), route(way));
        for (const auto& r : ipv6->excludedRoutes)
            take(IpPrefix::ipv6(r.destination, r.prefixLength), route(Way::beside));
        // These addresses mean something on one link only.
        const std::uint8_t linkLocal[16] = {0xfe, 0x80};
        // Emplace, so that a route for fe80::/10 from the settings themselves stays.
        plan.routes.emplace(IpPrefix::of(AF_INET6, linkLocal, 10), Way::beside);
    }
    if (settings.dns)
        for (const std::string& server : settings.dns->servers)
            take(IpPrefix::host(server), [&](const IpPrefix& host) {
                std::optional<Way> way; // the longest prefix comes last
                for (const auto& [block, itsWay] : plan.routes)
                    if (block.contains(host)) way = itsWay;
                // On its own, so that no network in reach can take the names by having the same addresses.
                if (way) plan.routes.emplace(host, *way);
            });
    if (error) return fail(*error);
    return plan;
}

bool RoutePlan::takesEverything() const {
    bool takesMuch = false, leavesMuch = false;
    for (const auto& [block, way] : routes)
        if (block.length <= longestDefaultRoute) (way == Way::beside ? leavesMuch : takesMuch) = true;
    return takesMuch && !leavesMuch;
}

std::map<IpPrefix, RoutePlan::Way> RoutePlan::routesBeside(const std::vector<IpPrefix>& links) const {
    std::map<IpPrefix, Way> all = routes;
    for (const IpPrefix& link : links) {
        const bool belongsToTunnel = std::any_of(routes.begin(), routes.end(), [&](const auto& route) {
            return route.second == Way::tunnel && route.first.length > longestDefaultRoute &&
                   route.first.contains(link);
        });
        if (!belongsToTunnel && isPrivate(link)) all.emplace(link.block(), Way::beside);
    }
    // Where a family has no route into the tunnel, there is nothing to stay beside of.
    std::erase_if(all, [&](const auto& route) {
        // Looks at the unchanged routes, not at the map being erased from. A family with nothing
        // but routes beside, say the link-local one alone, loses them all.
        return std::none_of(routes.begin(), routes.end(), [&](const auto& r) {
            return r.first.family == route.first.family && r.second != Way::beside;
        });
    });
    return all;
}

} // namespace platform::host
