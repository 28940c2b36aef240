/*
 * Builds tunnel settings whose routes leave just the two blocker addresses to the tunnel, and
 * finds a resolver and an endpoint for the web-filter service. The excluded routes are computed
 * from the same constants that are set as DNS servers, so the two cannot drift apart. The resolver
 * search makes up to three rounds over the system's servers: the first one that resolves the
 * filter's host is taken, and a TCP connection to the service then decides whether it is returned.
 * The outcome is also published, as a preference or a notification. The manager has no fields, so
 * a call leaves nothing in it for the next.
 */
#include "DNSProxyShared/DNSProxyPacketTunnelManager.h"

#include "BundleUtils/BuildFlavour.h"
#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/Constants.h"
#include "KRVPNShared/CustomDNSResolver.h"
#include "KRVPNShared/DarwinNotifications.h"
#include "platform/Deployment.h"
#include "platform/Dial.h"
#include "platform/Promise.h"
#include "platform/http/Url.h"

#include <algorithm>
#include <arpa/inet.h>
#include <fmt/format.h>

namespace kestovane {

using namespace std::chrono_literals;
using namespace platform::tunnel;
using platform::Context;
using platform::Error;
using platform::fail;
using platform::Result;

const Error DNSProxyError::systemDNSAddressNotFound{"systemDNSAddressNotFound"};
const Error DNSProxyError::categoriesNotFound{"categoriesNotFound"};
const Error DNSProxyError::credentialsNotFound{"credentialsNotFound"};
const Error DNSProxyError::ipv6NetworkNotSupported{"ipv6NetworkNotSupported"};
Error DNSProxyError::filterStartFailed(std::int64_t statusCode) {
    return Error(fmt::format("filterStartFailed(statusCode: {})", statusCode));
}

namespace {

// The resolver search compares these with the system's servers as text, so they must be spelled
// the way the system lists them.
constexpr const char* blockerIPv4 = "198.18.0.1";
constexpr const char* blockerIPv6 = "fd6c:1a3e::1";
// `resolveLimit` is for one lookup at one server; `reachLimit` covers name resolution and
// connection together.
constexpr auto resolveLimit = 1s, reachLimit = 3s;
constexpr int attempts = 3;

/// For each bit of `address`: the prefix that ends with that bit flipped. Together they cover all but the address.
template <std::size_t size, class Add>
void everythingBut(const std::array<std::uint8_t, size>& address, const Add& add) {
    for (std::size_t bit = 0; bit < size * 8; ++bit) {
        std::array<std::uint8_t, size> other{};
        for (std::size_t i = 0; i <= bit; ++i) {
            const auto mask = static_cast<std::uint8_t>(0x80 >> i % 8);
            if (bool(address[i / 8] & mask) != (i == bit)) other[i / 8] |= mask;
        }
        add(other, static_cast<int>(bit) + 1);
    }
}

// `size` must be 4 for AF_INET and 16 for AF_INET6, because inet_pton writes that many bytes, in
// network order. `text` must be a valid literal of the family.
template <std::size_t size>
std::array<std::uint8_t, size> parse(int family, const char* text) {
    std::array<std::uint8_t, size> address{};
    ::inet_pton(family, text, address.data());
    return address;
}

// `address` points to bytes in network order. The buffer has the length of the longest IPv6 text,
// so IPv4 fits as well.
std::string textOf(int family, const void* address) {
    char text[INET6_ADDRSTRLEN];
    return ::inet_ntop(family, address, text, sizeof text);
}

// "fe80::1%eth0" becomes "fe80::1". Without a '%', find gives npos and the whole text is kept.
std::string withoutScope(const std::string& address) { return address.substr(0, address.find('%')); }

// Nothing if the URL can't be parsed or names no host, so that callers needn't tell the two cases
// apart.
std::optional<std::string> filterHost() {
    const auto url = platform::http::Url::parse(Constants::DNSProxy::filterApiUrl());
    return url && !url->hostname().empty() ? std::optional(url->hostname()) : std::nullopt;
}

void logInfo(const std::string& message) { DiagLog::shared()->logInfo(message); }

} // namespace

std::vector<IPv4Route> excludedIPv4Routes() {
    std::vector<std::pair<std::uint32_t, IPv4Route>> routes;
    everythingBut(parse<4>(AF_INET, blockerIPv4), [&](const auto& destination, int prefix) {
        // The prefix runs from 1 to 32, so the shift stays within 31 to 0; a shift by 32 would be
        // undefined. Prefix 2 gives 192.0.0.0. htonl is needed because textOf reads the bytes in
        // network order.
        const std::uint32_t mask = htonl(~0u << (32 - prefix));
        const std::uint32_t order = destination[0] << 24 | destination[1] << 16 | destination[2] << 8 | destination[3];
        routes.push_back({order, {textOf(AF_INET, destination.data()), textOf(AF_INET, &mask), {}}});
    });
    std::ranges::sort(routes, {}, &std::pair<std::uint32_t, IPv4Route>::first);
    std::vector<IPv4Route> ordered;
    for (auto& [order, route] : routes) ordered.push_back(std::move(route));
    return ordered;
}

const std::vector<IPv6Route>& excludedIPv6Routes() {
    // Built once, on the first call, and deliberately never freed, so the returned reference stays
    // valid even while the process exits. These 128 routes keep the order of their prefix lengths.
    static const auto* routes = [] {
        auto* routes = new std::vector<IPv6Route>;
        everythingBut(parse<16>(AF_INET6, blockerIPv6), [&](const auto& destination, int prefix) {
            routes->push_back({textOf(AF_INET6, destination.data()), prefix});
        });
        return routes;
    }();
    return *routes;
}

// Each family takes the default route and then excludes everything but its blocker address, so
// other traffic stays on the physical network.
NetworkSettings DNSProxyPacketTunnelManager::makeTunnelNetworkSettings() const {
    return {
        .remoteAddress = "127.1.1.1",
        .dns = DnsSettings{.servers = {blockerIPv4, blockerIPv6}, .matchDomains = {""}},
        .ipv4 = IPv4Settings{{"172.16.209.2"}, {"255.255.255.252"}, {IPv4Route::defaultRoute()}, excludedIPv4Routes()},
        .ipv6 = IPv6Settings{{"fe80::2"}, {64}, {IPv6Route::defaultRoute()}, excludedIPv6Routes()},
        .mtu = 1500,
    };
}

Result<> DNSProxyPacketTunnelManager::updateTunnelSettings(ProviderHost& host) const {
    const platform::Promise<> applied;
    // The callback has its own copy of the promise; the caller's thread waits below, so the host
    // must be able to answer without it.
    host.setTunnelNetworkSettings(makeTunnelNetworkSettings(),
                                  [applied](const Result<>& result) { applied.settle(result); });
    return applied.wait();
}

std::string DNSProxyPacketTunnelManager::serverUrl() const { return Constants::DNSProxy::filterApiUrl(); }

WebContentBlockerFilterEndpoint
DNSProxyPacketTunnelManager::makeFilterEndpoint(const TunnelPreferencesProtocol& preferences,
                                                const std::optional<std::string>& address) const {
    const auto host = filterHost();
    if (!host) return {serverUrl(), std::nullopt, "no host in " + serverUrl()};
    // A name is kept for TLS only if the host is not an IPv4 literal, since the URL built below
    // holds an address in its place.
    const auto name = platform::parseIPv4(*host) ? std::nullopt : host;
    // The first valid IPv4 address wins. An address passed in replaces the list from the
    // preferences altogether: if it is not IPv4, the preferences are not tried, and the result is
    // the plain URL.
    for (const std::string& address :
         address ? std::vector{*address} : preferences.webContentBlockerFilterApiIps.get()) {
        if (!platform::parseIPv4(address)) continue;
        if (address == host) break; // the URL may name a port, too
        return {"https://" + address, name,
                "addressing " + address + (name ? " with SNI " + *name : "") + ", supplied by the app"};
    }
    if (!name) return {serverUrl(), std::nullopt, *host + " is already an address"};
    return {serverUrl(), std::nullopt,
            "no address supplied by the app, the filter will have to resolve " + *host + " itself"};
}

// MARK: choosing a resolver

Result<std::string>
DNSProxyPacketTunnelManager::getSupportedSystemDNSAddress(const Context& context,
                                                          const TunnelPreferencesProtocol& preferences) const {
    bool apiUnreachableSeen = false;
    for (int attempt = 1;; ++attempt) {
        // Read anew in each round, so a change of network between rounds is noticed.
        std::vector<std::string> servers = systemDnsServers();
        // The blocker must not be chosen as its own upstream, or queries would come back to it.
        // The system may add a scope to the IPv6 address, so that is cut off first.
        std::erase_if(servers, [](const std::string& server) {
            return server == blockerIPv4 || withoutScope(server) == blockerIPv6;
        });
        // IPv4 servers go first; within both groups the system's order is kept.
        std::ranges::stable_partition(servers,
                                      [](const auto& server) { return platform::parseIPv4(server).has_value(); });
        // Once the context is done, the predicate is false without any further lookup, and the
        // search ends as if no server had worked. The check of `context.error()` below tells the
        // two apart.
        const auto working = std::ranges::find_if(
            servers, [&](const std::string& server) { return !context.done() && resolvesFilterHost(server); });
        if (working != servers.end()) {
            const std::string address = (platform::parseIPv4(*working) ? *working : "[" + *working + "]") + ":53";
            // This check doesn't depend on the server just found, so after a failure the other
            // servers are not tried until the next round.
            const bool reachable = canReachServer(context.withTimeout(reachLimit));
            logInfo("WCB filter API reachability for " + address + ": " + (reachable ? "reachable" : "unreachable"));
            if (reachable) {
                preferences.isWebContentBlockerIpv6NetworkDetected.set(false);
                return address;
            }
            // Stays set over the rounds: one resolver that worked is enough to report an
            // unsupported network rather than a missing resolver.
            apiUnreachableSeen = true;
        }
        // Comes before the verdict, so that a cancelled search returns the context's error and
        // doesn't flag the network.
        if (auto ended = context.error()) return fail(*ended);
        if (attempt == attempts) break;
        // Waits 1 second after the first round and 2 after the second. With two servers, the
        // lookups, connections and pauses take up to 3 × (2 × 1 + 3) + 3 = 18 seconds.
        if (!context.sleep(std::chrono::seconds(attempt))) return fail(*context.error());
    }
    if (!apiUnreachableSeen) return fail(DNSProxyError::systemDNSAddressNotFound);
    logInfo("WCB unsupported network: resolver found but filter API unreachable — flagging IPv6/unsupported");
    if (kDIRECT)
        DarwinNotifications::webContentBlockerIPv6Detected.post();
    else
        preferences.isWebContentBlockerIpv6NetworkDetected.set(true);
    return fail(DNSProxyError::ipv6NetworkNotSupported);
}

std::vector<std::string> DNSProxyPacketTunnelManager::systemDnsServers() const {
    return CustomDNSResolver().getDnsServers();
}

bool DNSProxyPacketTunnelManager::resolvesFilterHost(const std::string& dnsServer) const {
    // If the API's URL yields no host, the deployment's is looked up instead.
    const std::string host = filterHost().value_or(platform::Deployment::current().webFilterHost);
    const CustomDNSResolver resolver(DNS{dnsServer});
    // The limit runs on a context of its own, so a caller that cancels still waits for the lookup
    // under way, at most a second. A failed lookup and an empty answer both count as no.
    const auto addresses = resolver.resolveIPv4AndIPv6(host, Context().withTimeout(resolveLimit));
    return addresses && !addresses->empty();
}

bool DNSProxyPacketTunnelManager::canReachServer(const Context& context) const {
    const auto host = filterHost();
    // The result is a sockaddr_in, so only an IPv4 address will do. That is why a network with a
    // working resolver can still end up as `ipv6NetworkNotSupported`.
    const auto address = host ? platform::resolve(*host + ":443", context) : Result<sockaddr_in>(fail("no host"));
    return address && platform::dialTcp(*address, {}, context);
}

} // namespace kestovane
