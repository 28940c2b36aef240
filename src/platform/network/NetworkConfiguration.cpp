/*
 * Takes a snapshot of the kernel's interfaces over a netlink socket and boils it down to the path
 * beside any tunnel. Reader lists links, addresses, routes and neighbours in that order, because
 * the later lists only add to entries that the links have made, and the neighbours are compared
 * with routers that the routes have set. It then sorts the entries by the metrics of their default
 * routes and asks the kernel which interface really takes internet traffic.
 * NetworkConfiguration::path() works on the finished snapshot alone and asks the kernel nothing.
 */
#include "platform/network/NetworkConfiguration.h"

#include "platform/network/Netlink.h"

#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <memory>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>

namespace platform {

using netlink::each;
using netlink::list;
using netlink::Owned;

namespace {

// What an interface is for shows in its name.
struct NameRule {
    std::string_view prefix;
    InterfaceType type;
    bool isTunnel = false;
};
// The first prefix that fits wins, so one that begins another must stand after it. "wlan0" becomes
// wifi and "enp3s0" wiredEthernet; "br0" fits none and stays other until a default route is found
// on it.
constexpr NameRule nameRules[] = {
    {"lo", InterfaceType::loopback},      {"utun", InterfaceType::other, true},  {"tun", InterfaceType::other, true},
    {"en", InterfaceType::wiredEthernet}, {"eth", InterfaceType::wiredEthernet}, {"wl", InterfaceType::wifi},
    {"ww", InterfaceType::cellular},      {"pdp_ip", InterfaceType::cellular},
};

std::string textOf(nl_addr* address) {
    char text[64];
    std::string whole = nl_addr2str(address, text, sizeof text);
    return whole.substr(0, whole.find('/'));
}

NetworkInterface describe(rtnl_link* link) {
    NetworkInterface interface;
    interface.name = rtnl_link_get_name(link);
    interface.index = static_cast<std::uint32_t>(rtnl_link_get_ifindex(link));
    // Both flags must be set: an interface that is switched on but has no carrier lacks
    // IFF_RUNNING and counts as down.
    const unsigned needed = IFF_UP | IFF_RUNNING;
    interface.isUp = (rtnl_link_get_flags(link) & needed) == needed;
    for (const NameRule& rule : nameRules)
        if (interface.name.starts_with(rule.prefix)) {
            interface.type = rule.type;
            interface.isTunnel = rule.isTunnel;
            return interface;
        }
    // Reached when no name rule fits. A link without any link-layer header is what a tun device
    // looks like, so a tunnel under a name of its own is still recognised.
    interface.isTunnel = rtnl_link_get_arptype(link) == ARPHRD_NONE;
    return interface;
}

NetworkInterface::Address describe(rtnl_addr* address) {
    int family = rtnl_addr_get_family(address);
    unsigned flags = rtnl_addr_get_flags(address);
    // A tentative address is still being checked for duplicates, and a temporary IPv6 one is
    // replaced before long. The family is tested because IFA_F_TEMPORARY shares its bit with
    // IFA_F_SECONDARY, which on IPv4 marks a lasting second address.
    bool isPassing = flags & IFA_F_TENTATIVE || (family == AF_INET6 && flags & IFA_F_TEMPORARY);
    return {family, textOf(rtnl_addr_get_local(address)),
            rtnl_addr_get_scope(address) == RT_SCOPE_UNIVERSE && !isPassing};
}

// Serves one reading: the steps fill entries_, keyed by interface index, and read() turns that
// into the configuration.
class Reader {
public:
    Result<NetworkConfiguration> read() {
        auto socket = netlink::connect();
        if (!socket) return fail(socket.error());
        socket_ = std::move(*socket);
        // The order matters: find() knows no interface before readLinks, addDefaultRoute needs
        // isUp and isTunnel from there, and readNeighbours needs the router from readRoutes. The
        // first failure ends the reading, so no half-filled configuration gets out.
        for (auto step : {&Reader::readLinks, &Reader::readAddresses, &Reader::readRoutes, &Reader::readNeighbours})
            if (auto done = (this->*step)(); !done) return fail(done.error());

        NetworkConfiguration configuration;
        // Pointers into the map stay valid because nothing is added to it after the steps above.
        std::vector<const Entry*> order;
        for (const auto& [index, entry] : entries_) order.push_back(&entry);
        // Arrays compare element by element, IPv4 first: {100, noRoute} comes before {600, 100},
        // that before {noRoute, 50}, and interfaces without a default route come last. Equal ones
        // keep the order of their indexes.
        std::stable_sort(order.begin(), order.end(), [](auto* a, auto* b) { return a->metrics < b->metrics; });
        for (const Entry* entry : order) configuration.interfaces.push_back(entry->interface);
        // The kernel holds on to a route whose link is dead, until somebody takes it away.
        if (const Entry* primary = find(primaryIndex()); primary && primary->interface.isUp)
            configuration.primaryInterface = primary->interface.name;
        else if (!order.empty() && order.front()->interface.leadsToInternet)
            configuration.primaryInterface = order.front()->interface.name;
        return configuration;
    }

private:
    struct Entry {
        NetworkInterface interface;
        /// The lowest metrics of its default routes, IPv4 and IPv6. Whatever has an IPv4 route comes first.
        std::array<std::uint64_t, 2> metrics{noRoute, noRoute};
    };
    // Larger than any 32-bit route metric, so the first route found always replaces it, and
    // interfaces without one sort to the end.
    static constexpr std::uint64_t noRoute = std::numeric_limits<std::uint64_t>::max();

    // Null for an interface that has appeared since the links were listed, and for the 0 with
    // which primaryIndex() says that there is no route, as the kernel numbers interfaces from 1.
    Entry* find(int index) {
        auto found = entries_.find(index);
        return found == entries_.end() ? nullptr : &found->second;
    }

    Result<> readLinks() {
        auto links = netlink::listInterfaces(socket_);
        if (!links) return fail(links.error());
        each<rtnl_link>(*links,
                        [&](rtnl_link* link) { entries_[rtnl_link_get_ifindex(link)].interface = describe(link); });
        return {};
    }

    Result<> readAddresses() {
        auto addresses = netlink::listAddresses(socket_);
        if (!addresses) return fail(addresses.error());
        each<rtnl_addr>(*addresses, [&](rtnl_addr* address) {
            // Addresses without a local part are passed over, since describe() turns that part
            // into text.
            if (Entry* entry = find(rtnl_addr_get_ifindex(address)); entry && rtnl_addr_get_local(address))
                entry->interface.addresses.push_back(describe(address));
        });
        return {};
    }

    Result<> readRoutes() {
        auto routes = netlink::listRoutes(socket_);
        if (!routes) return fail(routes.error());
        each<rtnl_route>(*routes, [&](rtnl_route* route) {
            nl_addr* destination = rtnl_route_get_dst(route);
            if (rtnl_route_get_table(route) != RT_TABLE_MAIN || rtnl_route_get_type(route) != RTN_UNICAST ||
                (destination && nl_addr_get_prefixlen(destination) != 0))
                return;
            // A multipath route has several next hops, and the interface of each one leads to the
            // internet.
            for (int i = 0; i < rtnl_route_get_nnexthops(route); ++i)
                addDefaultRoute(route, rtnl_route_nexthop_n(route, i));
        });
        return {};
    }

    // Marks the hop's interface as leading to the internet, whatever the metric, but takes the
    // router only from the best route of each family.
    void addDefaultRoute(rtnl_route* route, rtnl_nexthop* hop) {
        Entry* entry = find(rtnl_route_nh_get_ifindex(hop));
        if (!entry || !entry->interface.isUp) return;
        NetworkInterface& interface = entry->interface;
        // Bridges, bonds and cards of any name: whatever leads to the internet and is no tunnel.
        if (!interface.isTunnel && interface.type == InterfaceType::other)
            interface.type = InterfaceType::wiredEthernet;
        interface.leadsToInternet = true;

        const bool isIPv4 = rtnl_route_get_family(route) == AF_INET;
        const std::uint64_t metric = rtnl_route_get_priority(route);
        // A reference, so that the assignment below updates the entry. With metrics 600 and then
        // 100 the second route's router replaces the first one's; the other way round the second
        // is ignored, as is an equal one.
        std::uint64_t& best = entry->metrics[isIPv4 ? 0 : 1];
        if (metric >= best) return;
        best = metric;
        nl_addr* router = rtnl_route_nh_get_gateway(hop);
        // The "via" attribute holds a next hop of another family, such as an IPv6 router for an
        // IPv4 route.
        if (!router) router = rtnl_route_nh_get_via(hop);
        // An IPv4 route without a router still sets one, with an empty address, whereas IPv6
        // leaves nothing. Either way the router of a worse route is gone.
        if (isIPv4)
            interface.router = NetworkInterface::Router{router ? textOf(router) : "", {}};
        else
            interface.ipv6Router = router ? std::optional(textOf(router)) : std::nullopt;
    }

    Result<> readNeighbours() {
        auto neighbours = list("list neighbours", [&](auto** to) { return rtnl_neigh_alloc_cache(socket_.get(), to); });
        if (!neighbours) return fail(neighbours.error());
        each<rtnl_neigh>(*neighbours, [&](rtnl_neigh* neighbour) {
            Entry* entry = find(rtnl_neigh_get_ifindex(neighbour));
            nl_addr* address = rtnl_neigh_get_dst(neighbour);
            nl_addr* hardware = rtnl_neigh_get_lladdr(neighbour);
            // The interface must match as well as the address, because two networks may both have
            // a router at 192.168.1.1. Only the IPv4 router gets a hardware address.
            if (entry && address && hardware && entry->interface.router &&
                entry->interface.router->address == textOf(address))
                entry->interface.router->hardwareAddress = textOf(hardware);
        });
        return {};
    }

    /// Asks the kernel for the way to an address that belongs to nobody. 0 when there is none.
    int primaryIndex() {
        const in_addr somewhere{htonl(0xCB007101)}; // 203.0.113.1
        Owned<nl_addr> destination(nl_addr_build(AF_INET, &somewhere, sizeof somewhere));
        rtnl_route* found = nullptr;
        // The kernel applies its policy rules and the longest prefix here, so routes in other
        // tables and halves of the address space count too, unlike in readRoutes.
        if (!destination || rtnl_route_lookup(socket_.get(), destination.get(), &found) < 0) return 0;
        // Owns the route that the lookup has handed over. The hop below belongs to it, so the
        // index is read before it goes.
        Owned<rtnl_route> route(found);
        rtnl_nexthop* hop = rtnl_route_get_nnexthops(route.get()) > 0 ? rtnl_route_nexthop_n(route.get(), 0) : nullptr;
        return hop ? rtnl_route_nh_get_ifindex(hop) : 0;
    }

    netlink::Socket socket_;
    std::map<int, Entry> entries_;
};

} // namespace

std::string_view nameOf(InterfaceType type) {
    // Has no default label, so that a compiler can warn when a new type lacks its name.
    switch (type) {
    case InterfaceType::wifi: return "wifi";
    case InterfaceType::cellular: return "cellular";
    case InterfaceType::wiredEthernet: return "wiredEthernet";
    case InterfaceType::loopback: return "loopback";
    case InterfaceType::other: break;
    }
    return "other";
}

bool NetworkInterface::hasAddress(int family) const {
    return std::any_of(addresses.begin(), addresses.end(), [&](const Address& a) { return a.family == family; });
}

Result<NetworkConfiguration> NetworkConfiguration::current() { return Reader().read(); }

const NetworkInterface* NetworkConfiguration::interface(std::string_view name) const {
    auto found = std::find_if(interfaces.begin(), interfaces.end(), [&](auto& i) { return i.name == name; });
    // Points into the vector: it is valid as long as this configuration lives and its interfaces
    // are not changed.
    return found == interfaces.end() ? nullptr : &*found;
}

// Keeps the order of interfaces, so the first one available is the one with the best default route
// beside the tunnels.
NetworkPath NetworkConfiguration::path() const {
    NetworkPath path;
    for (const NetworkInterface& interface : interfaces) {
        if (!interface.leadsToInternet || interface.isTunnel) continue;
        NetworkPath::Interface available{.name = interface.name, .type = interface.type, .index = interface.index};
        for (const auto& address : interface.addresses)
            if (address.isGlobal) available.addresses.push_back(address.text);
        // A default route alone is not enough: with only link-local or passing addresses the
        // interface is left out.
        if (available.addresses.empty()) continue;
        // The kernel's order carries no meaning, and without sorting a mere reordering would make
        // two paths unequal.
        std::sort(available.addresses.begin(), available.addresses.end());
        if (interface.router) available.routers.push_back(interface.router->address);
        if (interface.ipv6Router) available.routers.push_back(*interface.ipv6Router);
        path.availableInterfaces.push_back(std::move(available));
    }
    if (!path.availableInterfaces.empty()) path.status = NetworkPath::Status::satisfied;
    return path;
}

} // namespace platform
