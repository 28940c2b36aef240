#include "platform/host/TunnelNetwork.h"

#include <algorithm>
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

namespace {

// Two, so that the next settings can stand complete beside those in force.
constexpr std::uint32_t tables[] = {17001, 17002};
// After the kernel's own table of local addresses, before anything that leads out of the machine.
constexpr std::uint32_t rulePriority = 17000;
// Network managers remove what others have set up, except what seems to be the kernel's own.
constexpr std::uint8_t protocol = RTPROT_KERNEL;
constexpr int families[] = {AF_INET, AF_INET6};

bool isOurs(std::uint32_t table) { return table == tables[0] || table == tables[1]; }

/// A kernel without IPv6 has nothing to route.
bool exists(int family) { return family == AF_INET || ::access("/proc/net/if_inet6", F_OK) == 0; }

/// Many machines have it switched off for new interfaces.
bool hasIPv6(const std::string& device) {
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

Result<> done(int status, const std::string& what) {
    if (status < 0) return fail(netlink::error(what, status));
    return {};
}

/// What is not there any more is removed.
Result<> removed(int status, const std::string& what) {
    return status == -NLE_OBJ_NOTFOUND || status == -NLE_NOADDR ? Result<>() : done(status, "remove " + what);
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
        const int status = rtnl_rule_add(socket, rule.get(), NLM_F_CREATE | NLM_F_EXCL);
        if (status < 0 && status != -NLE_EXIST) return fail(netlink::error("add routing rule", status));
    }
    return {};
}

/// Takes a table out of force, then empties it.
template <class Chosen>
Result<> removeTables(nl_sock* socket, const Chosen& isChosen) {
    Result<> result;
    auto note = [&](const Result<>& step) {
        if (!step && result) result = step;
    };
    auto rules =
        netlink::list("list routing rules", [&](auto** to) { return rtnl_rule_alloc_cache(socket, AF_UNSPEC, to); });
    if (!rules) return fail(rules.error());
    netlink::each<rtnl_rule>(*rules, [&](rtnl_rule* rule) {
        if (isChosen(rtnl_rule_get_table(rule))) note(removed(rtnl_rule_delete(socket, rule, 0), "routing rule"));
    });
    auto routes =
        netlink::list("list routes", [&](auto** to) { return rtnl_route_alloc_cache(socket, AF_UNSPEC, 0, to); });
    if (!routes) return fail(routes.error());
    netlink::each<rtnl_route>(*routes, [&](rtnl_route* route) {
        if (isChosen(rtnl_route_get_table(route))) note(removed(rtnl_route_delete(socket, route, 0), "route"));
    });
    return result;
}

} // namespace

Result<TunnelNetwork> TunnelNetwork::open(const std::string& device) {
    auto socket = netlink::connect();
    if (!socket) return fail(socket.error());
    rtnl_link* link = nullptr;
    if (int status = rtnl_link_get_kernel(socket->get(), 0, device.c_str(), &link); status < 0)
        return fail(netlink::error("find " + device, status));
    TunnelNetwork network(std::move(*socket), rtnl_link_get_ifindex(Owned<rtnl_link>(link).get()), device);
    if (auto up = network.bringUp(); !up) return fail(up.error());
    if (auto taken = network.takeOver(); !taken) return fail(taken.error());
    return network;
}

Result<> TunnelNetwork::bringUp() {
    Owned<rtnl_link> which(rtnl_link_alloc()), change(rtnl_link_alloc());
    rtnl_link_set_ifindex(which.get(), device_);
    // No address of the kernel's own choice: it would announce itself into the tunnel. Kernels without IPv6 refuse.
    rtnl_link_inet6_set_addr_gen_mode(change.get(), 1); // none
    rtnl_link_change(socket_.get(), which.get(), change.get(), 0);

    change.reset(rtnl_link_alloc());
    rtnl_link_set_flags(change.get(), IFF_UP);
    return done(rtnl_link_change(socket_.get(), which.get(), change.get(), 0), "bring " + name_ + " up");
}

Result<> TunnelNetwork::setMtu(int mtu) {
    Owned<rtnl_link> which(rtnl_link_alloc()), change(rtnl_link_alloc());
    rtnl_link_set_ifindex(which.get(), device_);
    rtnl_link_set_mtu(change.get(), static_cast<unsigned>(mtu));
    return done(rtnl_link_change(socket_.get(), which.get(), change.get(), 0), "set the MTU of " + name_);
}

Result<> TunnelNetwork::changeAddress(const IpPrefix& prefix, bool add) {
    Owned<rtnl_addr> address(rtnl_addr_alloc());
    Owned<nl_addr> local = addressOf(prefix);
    rtnl_addr_set_ifindex(address.get(), device_);
    rtnl_addr_set_local(address.get(), local.get());
    // The machine's own table gets no route for it, and a new IPv6 address is good at once.
    if (add) rtnl_addr_set_flags(address.get(), IFA_F_NOPREFIXROUTE | (prefix.family == AF_INET6 ? IFA_F_NODAD : 0));
    return add ? done(rtnl_addr_add(socket_.get(), address.get(), NLM_F_CREATE), "add address " + prefix.text())
               : removed(rtnl_addr_delete(socket_.get(), address.get(), 0), "address " + prefix.text());
}

Result<> TunnelNetwork::changeRoute(std::uint32_t table, const IpPrefix& prefix, Way way, const RoutePlan& plan,
                                    bool add) {
    Owned<rtnl_route> route(rtnl_route_alloc());
    Owned<nl_addr> destination = addressOf(prefix);
    rtnl_route_set_family(route.get(), static_cast<std::uint8_t>(prefix.family));
    rtnl_route_set_table(route.get(), table);
    rtnl_route_set_dst(route.get(), destination.get());
    rtnl_route_set_protocol(route.get(), protocol);
    if (way == Way::tunnel) {
        rtnl_route_set_scope(route.get(), prefix.family == AF_INET ? RT_SCOPE_LINK : RT_SCOPE_UNIVERSE);
        rtnl_nexthop* hop = rtnl_route_nh_alloc();
        rtnl_route_nh_set_ifindex(hop, device_);
        rtnl_route_add_nexthop(route.get(), hop);
        auto own = std::find_if(plan.addresses.begin(), plan.addresses.end(),
                                [&](const IpPrefix& address) { return address.family == prefix.family; });
        // While an earlier address is still there, packets must come from the new one.
        if (own != plan.addresses.end()) rtnl_route_set_pref_src(route.get(), addressOf(*own).get());
    } else {
        rtnl_route_set_scope(route.get(), RT_SCOPE_UNIVERSE);
        rtnl_route_set_type(route.get(), way == Way::beside ? RTN_THROW : RTN_UNREACHABLE);
    }
    return add ? done(rtnl_route_add(socket_.get(), route.get(), NLM_F_CREATE | NLM_F_REPLACE),
                      "add route " + prefix.text())
               : removed(rtnl_route_delete(socket_.get(), route.get(), 0), "route " + prefix.text());
}

Result<> TunnelNetwork::takeOver() {
    auto rules = netlink::list("list routing rules",
                               [&](auto** to) { return rtnl_rule_alloc_cache(socket_.get(), AF_UNSPEC, to); });
    if (!rules) return fail(rules.error());
    netlink::each<rtnl_rule>(*rules, [&](rtnl_rule* rule) {
        if (isOurs(rtnl_rule_get_table(rule))) inForce_.table = rtnl_rule_get_table(rule);
    });
    auto addresses =
        netlink::list("list addresses", [&](auto** to) { return rtnl_addr_alloc_cache(socket_.get(), to); });
    if (!addresses) return fail(addresses.error());
    netlink::each<rtnl_addr>(*addresses, [&](rtnl_addr* address) {
        nl_addr* local = rtnl_addr_get_local(address);
        if (local && rtnl_addr_get_ifindex(address) == device_)
            inForce_.plan.addresses.push_back(IpPrefix::of(nl_addr_get_family(local), nl_addr_get_binary_addr(local),
                                                           rtnl_addr_get_prefixlen(address)));
    });
    return {};
}

Result<std::vector<IpPrefix>> TunnelNetwork::linkNetworks() const {
    auto links = netlink::list("list interfaces",
                               [&](auto** to) { return rtnl_link_alloc_cache(socket_.get(), AF_UNSPEC, to); });
    if (!links) return fail(links.error());
    auto addresses =
        netlink::list("list addresses", [&](auto** to) { return rtnl_addr_alloc_cache(socket_.get(), to); });
    if (!addresses) return fail(addresses.error());
    std::vector<IpPrefix> networks;
    netlink::each<rtnl_addr>(*addresses, [&](rtnl_addr* address) {
        Owned<rtnl_link> link(rtnl_link_get(links->get(), rtnl_addr_get_ifindex(address)));
        // What has one other end, another tunnel say, is no network in reach.
        if (!link || rtnl_link_get_flags(link.get()) & (IFF_LOOPBACK | IFF_POINTOPOINT)) return;
        nl_addr* local = rtnl_addr_get_local(address);
        if (!local || !exists(nl_addr_get_family(local))) return;
        networks.push_back(
            IpPrefix::of(nl_addr_get_family(local), nl_addr_get_binary_addr(local), rtnl_addr_get_prefixlen(address)));
    });
    return networks;
}

Result<> TunnelNetwork::fill(std::uint32_t table, const InForce& next) {
    for (const auto& [prefix, way] : next.routes)
        if (auto added = changeRoute(table, prefix, way, next.plan, true); !added) return added;
    return addRules(socket_.get(), table);
}

Result<> TunnelNetwork::removeAddresses(const std::vector<IpPrefix>& addresses, const std::vector<IpPrefix>& except) {
    Result<> result;
    for (const IpPrefix& address : addresses)
        if (std::find(except.begin(), except.end(), address) == except.end())
            if (auto removed = changeAddress(address, false); !removed && result) result = removed;
    return result;
}

Result<> TunnelNetwork::apply(const tunnel::NetworkSettings& settings) {
    auto plan = RoutePlan::from(settings);
    if (!plan) return fail(plan.error());
    if (!hasIPv6(name_)) {
        std::erase_if(plan->addresses, [](const IpPrefix& address) { return address.family == AF_INET6; });
        for (auto& [prefix, way] : plan->routes)
            if (prefix.family == AF_INET6 && way == Way::tunnel) way = Way::nowhere;
        if (!exists(AF_INET6)) std::erase_if(plan->routes, [](auto& route) { return route.first.family == AF_INET6; });
    }
    auto links = linkNetworks();
    if (!links) return fail(links.error());

    InForce next{inForce_.table == tables[0] ? tables[1] : tables[0], *plan, plan->routesBeside(*links)};
    std::vector<IpPrefix> added;
    auto isNext = [&](std::uint32_t table) { return table == next.table; };
    auto establish = [&]() -> Result<> {
        if (auto emptied = removeTables(socket_.get(), isNext); !emptied) return emptied;
        if (settings.mtu)
            if (auto set = setMtu(*settings.mtu); !set) return set;
        for (const IpPrefix& address : plan->addresses) {
            const auto& old = inForce_.plan.addresses;
            if (std::find(old.begin(), old.end(), address) != old.end()) continue;
            if (auto put = changeAddress(address, true); !put) return put;
            added.push_back(address);
        }
        return fill(next.table, next);
    };
    if (auto established = establish(); !established) {
        removeTables(socket_.get(), isNext);
        removeAddresses(added);
        return established;
    }
    // Now both are in force, the earlier one first. Should that one not go, traffic still finds one of them.
    InForce old = std::exchange(inForce_, std::move(next));
    auto gone = removeTables(socket_.get(), [&](std::uint32_t table) { return table == old.table; });
    if (!gone) return gone;
    return removeAddresses(old.plan.addresses, inForce_.plan.addresses);
}

Result<> TunnelNetwork::clear() {
    if (auto gone = removeTables(socket_.get(), isOurs); !gone) return gone;
    return removeAddresses(std::exchange(inForce_, {}).plan.addresses);
}

Result<> TunnelNetwork::refresh() {
    if (!inForce_.table) return {};
    auto links = linkNetworks();
    if (!links) return fail(links.error());
    auto next = inForce_.plan.routesBeside(*links);
    Result<> result = addRules(socket_.get(), inForce_.table);
    auto change = [&](const auto& from, const auto& to, bool add) {
        for (const auto& [prefix, way] : from)
            if (!to.contains(prefix))
                if (auto changed = changeRoute(inForce_.table, prefix, way, inForce_.plan, add); !changed && result)
                    result = changed;
    };
    change(next, inForce_.routes, true);
    change(inForce_.routes, next, false);
    inForce_.routes = std::move(next);
    return result;
}

Result<> TunnelNetwork::removeLeftovers() {
    auto socket = netlink::connect();
    if (!socket) return fail(socket.error());
    return removeTables(socket->get(), isOurs);
}

} // namespace platform::host
