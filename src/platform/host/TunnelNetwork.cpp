/*
 * Turns a route plan into kernel state through netlink: the device's flags, description and MTU,
 * its addresses, routes in one of two tables, and the rules that send lookups there. `apply` works
 * out the routes with `routesOf`, has `establish` fill the table that is not in force, lets the
 * packet filter enforce the same plan, and then takes the other table away. What succeeded is kept
 * in `wanted_` and `filtered_`, and `restore` runs the same steps against these. Since `bringUp`
 * refreshes `name_` and `device_`, it has to come before whatever uses them: `open` and
 * `establish` both see to that.
 */
#include "platform/host/TunnelNetwork.h"

#include "platform/Clock.h"
#include "platform/host/TunnelDevices.h"
#include "platform/packets/Tun.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <linux/if.h>
#include <linux/if_addr.h>
#include <linux/rtnetlink.h>
#include <netinet/in.h>
#include <netlink/route/link/inet6.h>
#include <unistd.h>

namespace platform::host {

using netlink::Owned;
using Way = RoutePlan::Way;
using namespace std::chrono_literals;

namespace {

// Two, so that the next settings can stand complete beside those in force.
constexpr std::uint32_t tables[] = {17001, 17002};
// After the kernel's own table of local addresses, before anything that leads out of the machine.
constexpr std::uint32_t rulePriority = 17000;
// Network managers remove what others have set up, except what seems to be the kernel's own.
constexpr std::uint8_t protocol = RTPROT_KERNEL;
// A routing rule belongs to one family, so each table needs a rule for either.
constexpr int families[] = {AF_INET, AF_INET6};
// Other programs have devices of the same names; this description tells ours.
constexpr std::string_view mark = "Tellun tunnel";
// For the kernel to take back the packet filter of a process that was killed.
constexpr auto longestFiltering = 2s;

// The number alone decides, so this also finds what an earlier process left behind.
bool isOurs(std::uint32_t table) { return table == tables[0] || table == tables[1]; }

// The description is null for a device that has none. A device of another program with our name
// therefore never matches.
bool isOurDevice(rtnl_link* link) {
    const char* description = rtnl_link_get_ifalias(link);
    return description && description == mark;
}

/// A kernel without IPv6 has nothing to route.
bool exists(int family) { return family == AF_INET || ::access("/proc/net/if_inet6", F_OK) == 0; }

/// Many machines have it switched off for new interfaces.
bool hasIPv6(const std::string& device) {
    // Starts as disabled: when the file can't be opened, the value stays 1 and the answer is no.
    // That covers a kernel without IPv6 and a device that has just vanished.
    int isDisabled = 1;
    std::ifstream("/proc/sys/net/ipv6/conf/" + device + "/disable_ipv6") >> isDisabled;
    return !isDisabled;
}

Owned<nl_addr> addressOf(const IpPrefix& prefix) {
    Owned<nl_addr> address(
        nl_addr_build(prefix.family, prefix.address.data(), static_cast<std::size_t>(prefix.bits() / 8)));
    if (address) nl_addr_set_prefixlen(address.get(), prefix.length);
    return address;
}

/// A default route's destination has no address.
IpPrefix prefixOf(int family, nl_addr* address, int length) {
    // IPv4 fills the first four bytes, and the rest stay zero. A null address, or one of no
    // length, leaves them all zero.
    std::array<std::uint8_t, 16> bytes{};
    if (address) std::memcpy(bytes.data(), nl_addr_get_binary_addr(address), nl_addr_get_len(address));
    return IpPrefix::of(family, bytes.data(), length);
}

// libnl reports failure as a negative number; zero and above are success.
Result<> done(int status, const std::string& what) {
    if (status < 0) return fail(netlink::error(what, status));
    return {};
}

/// What is not there any more is removed.
Result<> removed(int status, const std::string& what) {
    // In this order: the rule or route, the address, or the whole device is missing. Others may
    // remove things at the same time, and repeated removal must not fail.
    const bool isGone = status == -NLE_OBJ_NOTFOUND || status == -NLE_NOADDR || status == -NLE_NODEV;
    return isGone ? Result<>() : done(status, "remove " + what);
}

/// Those that are there already are left alone.
Result<> addRules(nl_sock* socket, std::uint32_t table) {
    for (int family : families) {
        if (!exists(family)) continue;
        Owned<rtnl_rule> rule(rtnl_rule_alloc());
        rtnl_rule_set_family(rule.get(), family);
        rtnl_rule_set_prio(rule.get(), rulePriority);
        rtnl_rule_set_table(rule.get(), table);
        rtnl_rule_set_action(rule.get(), FR_ACT_TO_TBL);
        rtnl_rule_set_protocol(rule.get(), protocol);
        // `NLM_F_EXCL` makes the kernel refuse a rule that it already has, and the next line takes
        // that for success. Without it, each `restore` could pile up another copy.
        const int status = rtnl_rule_add(socket, rule.get(), NLM_F_CREATE | NLM_F_EXCL);
        if (status < 0 && status != -NLE_EXIST) return fail(netlink::error("add routing rule", status));
    }
    return {};
}

/// The first one that traffic finds; 0 when there is none.
Result<std::uint32_t> tableInForce(nl_sock* socket) {
    auto rules =
        netlink::list("list routing rules", [&](auto** to) { return rtnl_rule_alloc_cache(socket, AF_UNSPEC, to); });
    if (!rules) return fail(rules.error());
    std::uint32_t first = 0;
    netlink::each<rtnl_rule>(*rules, [&](rtnl_rule* rule) {
        // Rules for both tables have the same priority, so the order of the list decides. While a
        // change is under way and both stand, this is the table that was there before.
        if (!first && isOurs(rtnl_rule_get_table(rule))) first = rtnl_rule_get_table(rule);
    });
    return first;
}

/// Takes a table out of force, then empties it.
template <class Chosen>
Result<> removeTables(const netlink::Socket& socket, const Chosen& isChosen) {
    Result<> result;
    // Keeps the first failure but lets the removal go on, so that one stubborn entry doesn't keep
    // the others in place.
    auto note = [&](const Result<>& step) {
        if (!step && result) result = step;
    };
    auto rules = netlink::list("list routing rules",
                               [&](auto** to) { return rtnl_rule_alloc_cache(socket.get(), AF_UNSPEC, to); });
    if (!rules) return fail(rules.error());
    // Rules go before routes: once no rule leads to the table, no packet can meet it half empty.
    netlink::each<rtnl_rule>(*rules, [&](rtnl_rule* rule) {
        if (isChosen(rtnl_rule_get_table(rule))) note(removed(rtnl_rule_delete(socket.get(), rule, 0), "routing rule"));
    });
    auto routes = netlink::listRoutes(socket);
    if (!routes) return fail(routes.error());
    netlink::each<rtnl_route>(*routes, [&](rtnl_route* route) {
        if (isChosen(rtnl_route_get_table(route))) note(removed(rtnl_route_delete(socket.get(), route, 0), "route"));
    });
    return result;
}

} // namespace

// Leaves addresses, routes, MTU and the filter as they are. `wanted_` stays empty, so `restore`
// does no more than bring the device up until `apply` has succeeded.
Result<TunnelNetwork> TunnelNetwork::open(int descriptor, PacketFilter& filter) {
    auto socket = netlink::connect();
    if (!socket) return fail(socket.error());
    TunnelNetwork network(std::move(*socket), descriptor, tunDeviceName(descriptor), filter);
    if (auto up = network.bringUp({}); !up) return fail(up.error());
    return network;
}

// Can be repeated at will: the mark, the MTU and the state are each compared with what the kernel
// has, and written only if they differ. Without an `mtu` the present one stays.
Result<> TunnelNetwork::bringUp(std::optional<int> mtu) {
    // An empty name means that the device is gone though its descriptor is still open. It's then
    // made again under its last known name. A device that somebody renamed is followed to its new
    // name.
    if (const std::string name = tunDeviceName(descriptor_); !name.empty())
        name_ = name;
    else if (auto remade = remakeTunDevice(descriptor_, name_); !remade)
        return remade;
    rtnl_link* found = nullptr;
    if (int status = rtnl_link_get_kernel(socket_.get(), 0, name_.c_str(), &found); status < 0)
        return fail(netlink::error("find " + name_, status));
    const Owned<rtnl_link> link(found);
    // Read anew each time, because a device that was made again may have another index. Routes to
    // the old index then no longer count as ours in `correctRoutes`.
    device_ = rtnl_link_get_ifindex(found);

    // `which` finds the device by its index; `next` carries just the attributes that `set` puts
    // there, so everything else about the device stays.
    auto change = [&](const std::string& what, const auto& set) {
        const Owned<rtnl_link> which(rtnl_link_alloc()), next(rtnl_link_alloc());
        rtnl_link_set_ifindex(which.get(), device_);
        set(next.get());
        return done(rtnl_link_change(socket_.get(), which.get(), next.get(), 0), what + " " + name_);
    };
    // Marked before anything else is changed, so that `removeLeftovers` can recognise the device
    // even if this process ends in the middle.
    if (!isOurDevice(found))
        if (auto marked = change("mark", [](rtnl_link* next) { rtnl_link_set_ifalias(next, mark.data()); }); !marked)
            return marked;
    if (mtu && rtnl_link_get_mtu(found) != static_cast<unsigned>(*mtu))
        if (auto set = change("set the MTU of",
                              [&](rtnl_link* next) { rtnl_link_set_mtu(next, static_cast<unsigned>(*mtu)); });
            !set)
            return set;
    // The address mode has to be set while the device is still down, as the kernel makes up its
    // link-local address when the device comes up. One that is up already is left as it is.
    if (rtnl_link_get_flags(found) & IFF_UP) return {};
    // No address of the kernel's own choice: it would announce itself into the tunnel. Kernels without IPv6 refuse.
    static_cast<void>(change("", [](rtnl_link* next) { rtnl_link_inet6_set_addr_gen_mode(next, 1 /* none */); }));
    return change("bring up", [](rtnl_link* next) { rtnl_link_set_flags(next, IFF_UP); });
}

// Index, local address and prefix length tell the kernel which address is meant, for adding as for
// removing. The flags matter only for a new one.
Result<> TunnelNetwork::changeAddress(const IpPrefix& prefix, bool add) {
    Owned<rtnl_addr> address(rtnl_addr_alloc());
    Owned<nl_addr> local = addressOf(prefix);
    rtnl_addr_set_ifindex(address.get(), device_);
    rtnl_addr_set_local(address.get(), local.get());
    // The machine's own table gets no route for it, and a new IPv6 address is good at once.
    if (add) rtnl_addr_set_flags(address.get(), IFA_F_NOPREFIXROUTE | (prefix.family == AF_INET6 ? IFA_F_NODAD : 0));
    // Removing an address that has already gone counts as success, adding one that exists need
    // not: `establish` asks first.
    return add ? done(rtnl_addr_add(socket_.get(), address.get(), NLM_F_CREATE), "add address " + prefix.text())
               : removed(rtnl_addr_delete(socket_.get(), address.get(), 0), "address " + prefix.text());
}

// `Way::tunnel` becomes an ordinary route with our device as its one next hop. The other two ways
// need no device, only a type.
Result<> TunnelNetwork::addRoute(const Wanted& wanted, const IpPrefix& prefix, Way way) {
    Owned<rtnl_route> route(rtnl_route_alloc());
    Owned<nl_addr> destination = addressOf(prefix);
    rtnl_route_set_family(route.get(), static_cast<std::uint8_t>(prefix.family));
    rtnl_route_set_table(route.get(), wanted.table);
    rtnl_route_set_dst(route.get(), destination.get());
    rtnl_route_set_protocol(route.get(), protocol);
    // As if each had a router: the kernel looks for a new router of the machine's among the routes that have none.
    rtnl_route_set_scope(route.get(), RT_SCOPE_UNIVERSE);
    if (way == Way::tunnel) {
        rtnl_nexthop* hop = rtnl_route_nh_alloc();
        rtnl_route_nh_set_ifindex(hop, device_);
        // The route owns the hop from here on and frees it, hence the bare pointer.
        rtnl_route_add_nexthop(route.get(), hop);
        const auto& addresses = wanted.plan.addresses;
        // The first address of the route's own family; with none, the kernel chooses the source.
        auto own = std::ranges::find(addresses, prefix.family, &IpPrefix::family);
        // While an earlier address is still there, packets must come from the new one.
        if (own != addresses.end()) rtnl_route_set_pref_src(route.get(), addressOf(*own).get());
    } else {
        // `RTN_THROW` ends the search in this table and goes on with the next rule, so the
        // machine's own tables decide. `RTN_UNREACHABLE` ends the search altogether: the packet is
        // refused and can't slip out beside the tunnel.
        rtnl_route_set_type(route.get(), way == Way::beside ? RTN_THROW : RTN_UNREACHABLE);
    }
    // `NLM_F_REPLACE` lets the new route take the place of one to the same destination, with no
    // gap between the two.
    return done(rtnl_route_add(socket_.get(), route.get(), NLM_F_CREATE | NLM_F_REPLACE), "add route " + prefix.text());
}

Result<> TunnelNetwork::correctRoutes(const Wanted& wanted, const Ways& routes) {
    auto all = netlink::listRoutes(socket_);
    if (!all) return fail(all.error());
    // Begins as everything that is wanted. Each route found in the kernel strikes out its entry,
    // and what remains has to be added.
    Ways missing = routes;
    std::vector<rtnl_route*> surplus;
    netlink::each<rtnl_route>(*all, [&](rtnl_route* route) {
        if (rtnl_route_get_table(route) != wanted.table) return;
        const int type = rtnl_route_get_type(route);
        // A route with several next hops gets none here, so its way stays unknown and it ends up
        // as surplus.
        rtnl_nexthop* hop = rtnl_route_get_nnexthops(route) == 1 ? rtnl_route_nexthop_n(route, 0) : nullptr;
        std::optional<Way> way;
        if (type == RTN_THROW) way = Way::beside;
        if (type == RTN_UNREACHABLE) way = Way::nowhere;
        if (type == RTN_UNICAST && hop && rtnl_route_nh_get_ifindex(hop) == device_) way = Way::tunnel;
        nl_addr* destination = rtnl_route_get_dst(route);
        // An entry can be struck out just once: a second route to the same destination, with
        // another metric say, finds nothing and is surplus. An empty `way` equals no wanted one.
        const auto same = missing.find(
            prefixOf(rtnl_route_get_family(route), destination, destination ? nl_addr_get_prefixlen(destination) : 0));
        if (same != missing.end() && same->second == way)
            missing.erase(same);
        else
            surplus.push_back(route);
    });
    Result<> result;
    // Adding comes before removing, so that a destination whose way changes isn't without a route
    // meanwhile. The pointers in `surplus` lead into `all`, which must live until the end.
    for (const auto& [prefix, way] : missing)
        if (auto added = addRoute(wanted, prefix, way); !added && result) result = added;
    for (rtnl_route* route : surplus)
        if (auto gone = removed(rtnl_route_delete(socket_.get(), route, 0), "route"); !gone && result) result = gone;
    return result;
}

Result<std::vector<IpPrefix>> TunnelNetwork::linkNetworks() const {
    auto links = netlink::listInterfaces(socket_);
    if (!links) return fail(links.error());
    auto addresses = netlink::listAddresses(socket_);
    if (!addresses) return fail(addresses.error());
    std::vector<IpPrefix> networks;
    netlink::each<rtnl_addr>(*addresses, [&](rtnl_addr* address) {
        // Links and addresses are listed one after the other, so an address may belong to an
        // interface that the first list doesn't have yet. It is skipped.
        Owned<rtnl_link> link(rtnl_link_get(links->get(), rtnl_addr_get_ifindex(address)));
        // What has one other end, another tunnel say, is no network in reach.
        if (!link || rtnl_link_get_flags(link.get()) & (IFF_LOOPBACK | IFF_POINTOPOINT)) return;
        if (nl_addr* local = rtnl_addr_get_local(address))
            networks.push_back(prefixOf(nl_addr_get_family(local), local, rtnl_addr_get_prefixlen(address)));
    });
    return networks;
}

Result<std::vector<IpPrefix>> TunnelNetwork::networksBehindTunnels() const {
    auto tunnels = tunnelDevices();
    if (!tunnels) return fail(tunnels.error());
    // Our own device is a tunnel too, and its routes must not count as somebody else's.
    tunnels->erase(device_);
    auto routes = netlink::listRoutes(socket_);
    if (!routes) return fail(routes.error());
    std::vector<IpPrefix> networks;
    netlink::each<rtnl_route>(*routes, [&](rtnl_route* route) {
        // The main table is where the machine's ordinary routes stand. A route over several next
        // hops has no single device to look up.
        if (rtnl_route_get_table(route) != RT_TABLE_MAIN || rtnl_route_get_nnexthops(route) != 1) return;
        nl_addr* to = rtnl_route_get_dst(route);
        if (to && tunnels->contains(rtnl_route_nh_get_ifindex(rtnl_route_nexthop_n(route, 0))))
            networks.push_back(prefixOf(rtnl_route_get_family(route), to, static_cast<int>(nl_addr_get_prefixlen(to))));
    });
    return networks;
}

/// Or those of all others.
Result<std::vector<IpPrefix>> TunnelNetwork::addresses(bool ofThisDevice) const {
    auto all = netlink::listAddresses(socket_);
    if (!all) return fail(all.error());
    std::vector<IpPrefix> addresses;
    netlink::each<rtnl_addr>(*all, [&](rtnl_addr* address) {
        nl_addr* local = rtnl_addr_get_local(address);
        // Comparing the two truth values serves both cases: with `false`, just the addresses whose
        // index differs from ours remain.
        if (local && (rtnl_addr_get_ifindex(address) == device_) == ofThisDevice)
            addresses.push_back(prefixOf(nl_addr_get_family(local), local, rtnl_addr_get_prefixlen(address)));
    });
    return addresses;
}

// Only reads, so a failure here has changed nothing. The result holds two sets of ways: the
// filter's, with the directly connected networks, and the table's, which also spares those behind
// other tunnels.
Result<TunnelNetwork::Routes> TunnelNetwork::routesOf(const RoutePlan& plan) const {
    auto networks = linkNetworks();
    if (!networks) return fail(networks.error());
    auto others = networksBehindTunnels();
    if (!others) return fail(others.error());
    auto shared = addresses(false);
    if (!shared) return fail(shared.error());
    for (IpPrefix& address : *shared) address.length = address.bits();
    std::erase_if(*shared, [&](const IpPrefix& address) {
        return std::ranges::find(plan.addresses, address) == plan.addresses.end();
    });
    // Reads `networks` by reference at each call. It's called twice, and the second time the list
    // is longer.
    auto waysBeside = [&] {
        Ways ways = plan.routesBeside(*networks);
        // The device can't carry IPv6 then. What should have gone into the tunnel becomes
        // unreachable, as without a route it would leave through the machine's own tables.
        if (!hasIPv6(name_))
            for (auto& [prefix, way] : ways)
                if (prefix.family == AF_INET6 && way == Way::tunnel) way = Way::nowhere;
        if (!exists(AF_INET6)) std::erase_if(ways, [](auto& route) { return route.first.family == AF_INET6; });
        return ways;
    };
    Routes routes{.filter = {waysBeside(), std::move(*shared)}};
    // Must come after the filter's ways have been worked out and before the table's.
    networks->insert(networks->end(), others->begin(), others->end());
    routes.table = waysBeside();
    return routes;
}

// The order matters: routes need the device's index, and the kernel accepts a preferred source
// only if the address exists. The rules come last, since they put the table into force, and by
// then it's complete.
Result<> TunnelNetwork::establish(const Wanted& wanted, const Ways& routes) {
    if (auto up = bringUp(wanted.mtu); !up) return up;
    auto present = addresses();
    if (!present) return fail(present.error());
    for (const IpPrefix& address : wanted.plan.addresses) {
        // Where IPv6 is switched off the address is passed over without an error; `routesOf` has
        // made its routes unreachable.
        const bool isPossible = address.family == AF_INET || hasIPv6(name_);
        if (isPossible && std::ranges::find(*present, address) == present->end())
            if (auto added = changeAddress(address, true); !added) return added;
    }
    if (auto corrected = correctRoutes(wanted, routes); !corrected) return corrected;
    return addRules(socket_.get(), wanted.table);
}

// An empty list removes every address of the device. The first failure is returned, but the others
// are still tried.
Result<> TunnelNetwork::removeAddresses(const std::vector<IpPrefix>& except) {
    auto present = addresses();
    if (!present) return fail(present.error());
    Result<> result;
    for (const IpPrefix& address : *present)
        if (std::ranges::find(except, address) == except.end())
            if (auto removed = changeAddress(address, false); !removed && result) result = removed;
    return result;
}

Result<> TunnelNetwork::apply(const tunnel::NetworkSettings& settings) {
    auto plan = RoutePlan::from(settings);
    if (!plan) return fail(plan.error());
    auto routes = routesOf(*plan);
    if (!routes) return fail(routes.error());
    // Remembered for the way back: addresses that weren't there before are removed again if a step
    // fails.
    auto earlier = addresses();
    if (!earlier) return fail(earlier.error());
    auto inForce = tableInForce(socket_.get());
    if (!inForce) return fail(inForce.error());

    // With 17001 in force the new settings go to 17002; with 17002 or nothing in force, to 17001.
    const Wanted next{*inForce == tables[0] ? tables[1] : tables[0], *plan, settings.mtu};
    auto isNext = [&](std::uint32_t table) { return table == next.table; };
    // Something may be left there from an earlier attempt. An old rule would put the table into
    // force while it is still being filled.
    auto put = removeTables(socket_, isNext);
    if (put) put = establish(next, routes->table);
    // The filter's turn comes once the routes stand, and not at all if they failed. With
    // `isBestEffort` its failure doesn't undo the settings.
    const auto filtered = put ? filter_.enforce(*plan, routes->filter.routes, routes->filter.shared) : put;
    if (put && !settings.isBestEffort) put = filtered;
    if (!put) {
        // The results of these two are dropped on purpose: the caller is to learn of the failure
        // that came first.
        removeTables(socket_, isNext);
        removeAddresses(*earlier);
        return put;
    }
    wanted_ = next;
    filtered_ = filtered ? std::optional(routes->filter) : std::nullopt; // `restore` tries again
    // Now both are in force, the earlier one first. Should that one not go, traffic still finds one of them.
    auto gone = removeTables(socket_, [&](std::uint32_t table) { return isOurs(table) && !isNext(table); });
    if (!gone) return gone;
    // Last, because routes of the earlier table name these as their source. An address that both
    // settings share stays throughout.
    return removeAddresses(wanted_.plan.addresses);
}

Result<> TunnelNetwork::clear() {
    // The filter opens first. If it can't, routes and addresses stay, and so does `wanted_`, with
    // which `restore` can still mend them.
    if (auto open = filter_.clear(); !open) return open;
    filtered_.reset();
    if (auto gone = removeTables(socket_, isOurs); !gone) return gone;
    wanted_ = {};
    return removeAddresses({});
}

// Asks the kernel, not `wanted_`. When the list can't be had, the 1 stands for some table, so the
// answer is true.
bool TunnelNetwork::isInForce() const { return tableInForce(socket_.get()).value_or(1) != 0; }

Result<> TunnelNetwork::restore() {
    if (!wanted_.table) return bringUp({});
    auto routes = routesOf(wanted_.plan);
    if (!routes) return fail(routes.error());
    // Not returned at once: the filter must follow the new networks even if the routes couldn't be
    // mended.
    auto established = establish(wanted_, routes->table);
    // An empty `filtered_`, left by a filter that failed in `apply`, differs from any value, so
    // the filter is tried again. When nothing has changed it isn't touched.
    if (filtered_ != routes->filter) {
        const auto& [ways, shared] = routes->filter;
        if (auto enforced = filter_.enforce(wanted_.plan, ways, shared); !enforced) return enforced;
        filtered_ = std::move(routes->filter);
    }
    return established;
}

Result<> TunnelNetwork::removeLeftovers(PacketFilter& filter) {
    auto socket = netlink::connect();
    if (!socket) return fail(socket.error());
    Result<> result = removeTables(*socket, isOurs);
    const Instant deadline = Clock::system().after(longestFiltering);
    Result<> open = filter.clear();
    // Tries again every 5 ms, for 2 seconds at most, and at least once in any case.
    for (; !open && Clock::system().now() < deadline; open = filter.clear()) Clock::system().sleepFor(5ms);
    if (!open && result) result = open;
    auto links = netlink::listInterfaces(*socket);
    if (!links) return fail(links.error());
    netlink::each<rtnl_link>(*links, [&](rtnl_link* link) {
        // The mark decides, so a foreign device that merely has our name stays.
        if (!isOurDevice(link)) return;
        if (auto gone = removed(rtnl_link_delete(socket->get(), link), "interface"); !gone && result) result = gone;
    });
    return result;
}

} // namespace platform::host
