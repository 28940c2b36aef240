#include "platform/host/PacketFilter.h"

#include "platform/host/TunnelDevices.h"
#include "platform/network/InterfaceBinding.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <linux/capability.h>
#include <netinet/in.h>
#include <nftables/libnftables.h>
#include <sys/mman.h>
#include <sys/prctl.h>

namespace platform::host {

using Way = RoutePlan::Way;

namespace {

constexpr std::size_t mostMemory = 4 << 20; // that a command takes

// For the next command: only what is there can be deleted or emptied.
constexpr const char* makeTable = "add table inet tellun { flags owner; }\n";

constexpr const char* table = R"(table inet tellun {{
    flags owner
    chain leaving {{
        type filter hook output priority filter
        oifname "lo" accept
        meta mark {mark} accept
        meta oifkind {{ {tunnels} }} accept
        {names}
        # What never goes further than the next router.
        ip daddr {{ 224.0.0.0/4, 255.255.255.255 }} accept
        ip6 daddr ff00::/8 accept
        icmpv6 type {{ nd-router-solicit, nd-neighbor-solicit, nd-neighbor-advert }} accept
        udp sport 68 udp dport 67 accept
        {routes}
    }}
    chain arriving {{
        type filter hook input priority filter
        iifname "lo" accept
        meta iifkind "tun" accept
        {addresses}
    }}
    # For an address of the tunnel's that the machine may also have in its network: answers to the tunnel's own sockets,
    # to its probes of the link, and the network's lease.
    chain inside {{
        {sockets}
        icmp type echo-reply accept
        {lease}
        drop
    }}
}}
)";

const char* family(const IpPrefix& prefix) { return prefix.family == AF_INET ? "ip" : "ip6"; }

/// On every network there may be an address like this one.
bool isLinkLocal(const IpPrefix& address) {
    return address.family == AF_INET6 && address.address[0] == 0xfe && (address.address[1] & 0xc0) == 0x80;
}

} // namespace

void PacketFilter::Freed::operator()(nft_ctx* context) const { nft_ctx_free(context); }

Result<PacketFilter> PacketFilter::open() {
    // The library would only repeat that it needs root.
    if (::prctl(PR_CAPBSET_READ, CAP_NET_ADMIN) == 0)
        return fail("even root may not change this machine's network; a container needs --cap-add=NET_ADMIN");
    nft_ctx* context = nft_ctx_new(NFT_CTX_DEFAULT);
    if (!context) return fail(lastPosixError("open the packet filter"));
    nft_ctx_buffer_error(context);
    return PacketFilter(context);
}

Result<> PacketFilter::run(const std::string& commands) {
    // The library ends its process when it gets no memory.
    void* const room = ::mmap(nullptr, mostMemory, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (room == MAP_FAILED) return fail(lastPosixError("set the packet filter"));
    ::munmap(room, mostMemory);
    if (nft_run_cmd_from_buffer(context_.get(), commands.c_str()) == 0) return {};
    const std::string errors = nft_ctx_get_error_buffer(context_.get());
    return fail("set the packet filter", Error(errors.substr(0, errors.find('\n'))));
}

Result<> PacketFilter::enforce(const RoutePlan& plan, const std::map<IpPrefix, Way>& routes,
                               const std::vector<IpPrefix>& shared) {
    std::vector<std::pair<IpPrefix, Way>> ordered(routes.begin(), routes.end());
    std::ranges::stable_sort(ordered, std::greater(), [](const auto& route) { return route.first.length; });
    std::string leaving;
    for (const auto& [prefix, way] : ordered)
        leaving +=
            fmt::format("{} daddr {} {}\n", family(prefix), prefix.text(), way == Way::beside ? "accept" : "drop");
    // Also to servers in reach: whoever runs the network could read them.
    const char* names = plan.takesEverything() ? "meta l4proto { tcp, udp } th dport { 53, 853 } drop" : "";
    const auto enforceFor = [&](const std::string& sockets, const std::vector<IpPrefix>& except) {
        std::string arriving;
        for (const IpPrefix& address : plan.addresses)
            if (!isLinkLocal(address) && std::ranges::find(except, address) == except.end())
                arriving += fmt::format("{} daddr {} goto inside\n", family(address), address.text());
        // The chains stay and only their rules change. Of two chains that take each other's place, a packet on its way
        // through them could find the new one still empty and the old one already so.
        return run(std::string(makeTable) + "flush table inet tellun\n" +
                   fmt::format(table, fmt::arg("mark", ownTrafficMark),
                               fmt::arg("tunnels", fmt::join(tunnelKinds, ", ")), fmt::arg("names", names),
                               fmt::arg("routes", leaving), fmt::arg("addresses", arriving),
                               fmt::arg("sockets", sockets),
                               fmt::arg("lease", shared.empty() ? "" : "udp sport 67 udp dport 68 accept")));
    };
    if (enforceFor(fmt::format("socket mark {} accept", ownTrafficMark), {})) return {};
    // Not every kernel can tell whose socket a packet is for.
    return enforceFor("", shared);
}

Result<> PacketFilter::clear() { return run(std::string(makeTable) + "delete table inet tellun\n"); }

} // namespace platform::host
