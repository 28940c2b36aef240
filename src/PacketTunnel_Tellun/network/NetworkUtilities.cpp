/*
 * Answers questions about the physical network beneath the tunnel, such as its gateway, its
 * interfaces and its fingerprint, from a NetworkConfiguration read anew for each call. Two actions
 * build on these answers: binding a socket to a physical interface, and resolving a host name
 * outside the tunnel. The lookup joins them, as it binds its sockets through bypassTunnelForSocket
 * and asks the router that getDefaultGateway finds. Between calls nothing is kept but the random
 * key behind the router identities.
 */
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"

#include "KRVPNShared/CustomDNSResolver.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/network/PhysicalInterfaces.h"
#include "platform/Dial.h"
#include "platform/Random.h"
#include "platform/network/InterfaceBinding.h"
#include "platform/network/SystemResolvers.h"

#include <algorithm>
#include <fmt/format.h>
#include <net/if.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace kestovane::NetworkUtilities {

using namespace std::chrono_literals;
using platform::InterfaceType;
using platform::NetworkConfiguration;
using platform::NetworkInterface;
using Router = NetworkInterface::Router;

namespace {

// Bounds only the lookup outside the tunnel; the hosts file and the system's resolver are asked
// without it.
constexpr auto longestLookup = 5s;

std::optional<NetworkConfiguration> readConfiguration() {
    if (auto configuration = NetworkConfiguration::current()) return std::move(*configuration);
    logTunnelError("Failed to create SCDynamicStore");
    return std::nullopt;
}

// A router with an empty address counts as none.
bool hasRouter(const NetworkInterface& interface) { return interface.router && !interface.router->address.empty(); }

// The first match in the configuration's own order wins; whether the interface is up or leads to
// the internet plays no part.
std::optional<std::string> physicalGateway(const NetworkConfiguration& configuration) {
    for (const NetworkInterface& interface : configuration.interfaces) {
        if (interface.isTunnel || interface.type == InterfaceType::loopback || !hasRouter(interface)) continue;
        logTunnel("Found physical gateway {} on interface {}", interface.router->address, interface.name);
        return interface.router->address;
    }
    logTunnelWarning("No physical service gateway found");
    return std::nullopt;
}

/// Names a router's hardware within this process only: its key is made anew in each.
NetworkFingerprint::Gateway::Identity identityOf(const Router& router) {
    using Key = std::array<std::uint8_t, 32>;
    // Made at the first call and kept for the life of the process, so hashes of the same router
    // stay comparable. If the random bytes fail, that too is kept, and every router stays
    // unresolved.
    static const std::optional<Key> key = []() -> std::optional<Key> {
        Key random;
        return platform::fillRandom(random) ? std::optional(random) : std::nullopt;
    }();
    if (!key || !router.hardwareAddress) return NetworkFingerprint::Gateway::unresolved;
    const std::string signature = router.address + " " + *router.hardwareAddress;
    std::array<std::uint8_t, EVP_MAX_MD_SIZE> code;
    if (!::HMAC(EVP_sha256(), key->data(), key->size(), platform::bytesOf(signature).data(), signature.size(),
                code.data(), nullptr))
        return NetworkFingerprint::Gateway::unresolved;
    std::string hash;
    // The first 8 of the 32 bytes of the SHA-256 code give 16 digits; a byte of 10 becomes "0a",
    // so the length is fixed.
    for (int i = 0; i < 8; ++i) hash += fmt::format("{:02x}", code[i]);
    return NetworkFingerprint::Gateway::Resolved{hash};
}

// Leaves out tunnels and loopback, but keeps interfaces that are down or have no IPv4 address:
// callers must look at these themselves. An empty result is logged as an error only when the
// configuration could not be read or had no interfaces to begin with.
std::vector<NetworkInterface> activeInterfaces() {
    auto configuration = NetworkConfiguration::current();
    if (!configuration || configuration->interfaces.empty()) {
        logTunnelError("Failed to get network interfaces");
        return {};
    }
    std::vector<NetworkInterface> active = std::move(configuration->interfaces);
    std::erase_if(active, [](auto& i) { return i.isTunnel || i.type == InterfaceType::loopback; });
    for (const NetworkInterface& interface : active)
        logTunnel("Found interface: {}, index: {}, isUp: {}, hasIPv4: {}", interface.name, interface.index,
                  interface.isUp, interface.hasAddress(AF_INET));
    return active;
}

// Chooses in three steps: a preferred name, the primary interface, then the best of the active
// ones. The first two need only exist; the last must also be up and have an IPv4 address.
std::optional<std::string> bypassInterface(const std::vector<std::string>& preferred) {
    auto exists = [](const std::string& name) { return ::if_nametoindex(name.c_str()) != 0; };
    if (auto name = std::find_if(preferred.begin(), preferred.end(), exists); name != preferred.end()) {
        logTunnel("Using preferred interface: {}", *name);
        return *name;
    }
    // Empty while the tunnel is the primary interface, which leads on to the ranking below.
    if (auto primary = getPrimaryInterface(); primary && exists(*primary)) {
        logTunnel("Using primary interface: {}", *primary);
        return primary;
    }
    auto active = activeInterfaces();
    std::erase_if(active, [](auto& interface) { return !interface.isUp || !interface.hasAddress(AF_INET); });
    if (active.empty()) {
        logTunnelError("No valid interface found for socket bypass");
        return std::nullopt;
    }
    // A cable or Wi-Fi without a way out is no help to a machine that is online by its modem.
    auto rank = [](const NetworkInterface& interface) {
        // False sorts before true, and the way out is compared first. A modem that is online gives
        // (false, true) and beats a cable without a way out, (true, false); if both are online,
        // the cable's (false, false) wins.
        return std::pair(!interface.leadsToInternet, !interface.isEthernetOrWifi());
    };
    // Among equals the first one stays. The check for an empty list above is what allows best to
    // be dereferenced.
    auto best = std::min_element(active.begin(), active.end(), [&](auto& a, auto& b) { return rank(a) < rank(b); });
    logTunnel("Using first active interface with IPv4: {}", best->name);
    return best->name;
}

} // namespace

std::optional<std::string> getDefaultGateway() {
    auto configuration = readConfiguration();
    if (!configuration) return std::nullopt;
    const auto& name = configuration->primaryInterface;
    const NetworkInterface* primary = name ? configuration->interface(*name) : nullptr;
    if (!primary) {
        logTunnelError("Failed to get primary network service");
        return std::nullopt;
    }
    // If no physical interface has a router, this falls through, and the tunnel's own router is
    // returned if it has one.
    if (primary->isTunnel) {
        logTunnel("Primary interface is tunnel ({}), looking for physical gateway", *name);
        if (auto router = physicalGateway(*configuration)) {
            logTunnel("Default gateway: {} (physical fallback)", *router);
            return router;
        }
    }
    if (!hasRouter(*primary)) {
        logTunnelError("Failed to get router for primary service");
        return std::nullopt;
    }
    logTunnel("Default gateway: {}", primary->router->address);
    return primary->router->address;
}

// An empty result means a failed read, no primary interface or a tunnel in its place;
// bypassInterface treats them alike and ranks the active ones instead.
std::optional<std::string> getPrimaryInterface() {
    auto configuration = readConfiguration();
    if (!configuration) return std::nullopt;
    const auto& name = configuration->primaryInterface;
    const NetworkInterface* primary = name ? configuration->interface(*name) : nullptr;
    if (!primary) {
        logTunnelError("Failed to get primary interface");
        return std::nullopt;
    }
    if (primary->isTunnel) {
        logTunnel("Primary interface is tunnel ({}), will use physical interface fallback", *name);
        return std::nullopt;
    }
    logTunnel("Primary interface: {}", *name);
    return name;
}

std::vector<ActiveInterface> getAllActiveInterfaces() {
    std::vector<ActiveInterface> active;
    for (const NetworkInterface& found : activeInterfaces())
        active.push_back({found.name, found.index, found.isUp, found.hasAddress(AF_INET)});
    return active;
}

std::optional<NetworkFingerprint> networkFingerprint(const std::optional<platform::NetworkPath>& path) {
    auto configuration = NetworkConfiguration::current();
    if (!configuration) return std::nullopt;
    // Asking for AF_INET means that the front interface has at least one IPv4 address for the
    // fingerprint.
    auto physical = orderedPhysicalInterfaces(*configuration, path, AF_INET);
    // Only the front interface counts: if it has no router, there is no fingerprint, even when one
    // further down has one.
    if (physical.empty() || !physical.front().router) return std::nullopt;
    const NetworkInterface& interface = physical.front();
    std::vector<std::string> addresses;
    for (const auto& address : interface.addresses)
        if (address.family == AF_INET) addresses.push_back(address.text);
    return NetworkFingerprint{{interface.name, std::move(addresses)},
                              {interface.router->address, identityOf(*interface.router)}};
}

// A configuration that can't be read gives false. With Wi-Fi that is online by IPv6 alone the
// result is true; a modem beside it that leads to the internet with an IPv4 address makes it
// false.
bool isOnlineWithoutIPv4() {
    const auto configuration = NetworkConfiguration::current();
    return configuration && configuration->path().status == platform::NetworkPath::Status::satisfied &&
           std::ranges::none_of(configuration->interfaces, [](const NetworkInterface& interface) {
               return interface.leadsToInternet && !interface.isTunnel && interface.hasAddress(AF_INET);
           });
}

bool bypassTunnelForSocket(int descriptor, const std::optional<std::vector<std::string>>& preferredInterfaces) {
    auto name = bypassInterface(preferredInterfaces.value_or(std::vector<std::string>()));
    if (!name) return false;
    const std::uint32_t index = ::if_nametoindex(name->c_str()); // 0 when it has just vanished
    // IPv4 is tried first, and IPv6 only when that fails. An index of 0 skips both and ends in the
    // error below, so the socket is never reported as bound to a vanished interface.
    if (index && platform::bindToInterface(descriptor, AF_INET, index)) {
        logTunnel("Socket bypass successful on {}", *name);
        return true;
    }
    if (index && platform::bindToInterface(descriptor, AF_INET6, index)) {
        logTunnel("Socket bypass successful (IPv6) on {}", *name);
        return true;
    }
    logTunnelError("Socket bypass failed on {}", *name);
    return false;
}

std::optional<std::string> resolveHostname(const std::string& host) {
    if (platform::parseIPv4(host)) return host;
    if (auto address = platform::addressInHostsFile(host)) return address;
    // When the system's resolver finds nothing, the lookup goes on outside the tunnel as well.
    if (!platform::hasTunnelsNames())
        if (auto address = platform::resolveHost(host)) return platform::textOf(*address);
    // A socket that can't be bound is an error here, since its question might otherwise go into
    // the tunnel.
    const auto control = [](int descriptor) -> platform::Result<> {
        if (bypassTunnelForSocket(descriptor)) return {};
        return platform::fail("no physical network");
    };
    // Where the machine has but a resolver of its own, whose questions stay in the tunnel, the router may answer.
    const CustomDNSResolver outside({.control = control}, getDefaultGateway());
    const auto found = outside.resolveIPs(host, platform::Context().withTimeout(longestLookup));
    // A failed lookup and one without addresses end alike, logged and empty.
    if (found && !found->empty()) return found->front();
    logTunnelError("Failed to resolve hostname: {}", host);
    return std::nullopt;
}

} // namespace kestovane::NetworkUtilities
