#include "PacketTunnel_Tellun/network/NetworkUtilities.h"

#include "KRLog/DiagLog.h"
#include "PacketTunnel_Tellun/TunnelManagerLog.h"
#include "PacketTunnel_Tellun/network/PhysicalInterfaces.h"
#include "platform/Dial.h"
#include "platform/Random.h"
#include "platform/network/InterfaceBinding.h"

#include <algorithm>
#include <fmt/format.h>
#include <net/if.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace kestovane::NetworkUtilities {

using platform::InterfaceType;
using platform::NetworkConfiguration;
using platform::NetworkInterface;
using Router = NetworkInterface::Router;

namespace {

std::optional<NetworkConfiguration> readConfiguration(CallSite site = std::source_location::current()) {
    if (auto configuration = NetworkConfiguration::current()) return std::move(*configuration);
    logTunnelLine("Failed to create SCDynamicStore", DiagLogFlag::error, {}, site);
    return std::nullopt;
}

bool hasRouter(const NetworkInterface& interface) { return interface.router && !interface.router->address.empty(); }

std::optional<std::string> physicalGateway(const NetworkConfiguration& configuration) {
    for (const NetworkInterface& interface : configuration.interfaces) {
        if (interface.isTunnel || interface.type == InterfaceType::loopback || !hasRouter(interface)) continue;
        logTunnelLine(
            fmt::format("Found physical gateway {} on interface {}", interface.router->address, interface.name));
        return interface.router->address;
    }
    logTunnelLine("No physical service gateway found", DiagLogFlag::warning);
    return std::nullopt;
}

/// Names a router's hardware within this process only: its key is made anew in each.
NetworkFingerprint::Gateway::Identity identityOf(const Router& router) {
    using Key = std::array<std::uint8_t, 32>;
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
    for (int i = 0; i < 8; ++i) hash += fmt::format("{:02x}", code[i]);
    return NetworkFingerprint::Gateway::Resolved{hash};
}

std::vector<NetworkInterface> activeInterfaces() {
    auto configuration = NetworkConfiguration::current();
    if (!configuration || configuration->interfaces.empty()) {
        logTunnelLine("Failed to get network interfaces", DiagLogFlag::error);
        return {};
    }
    std::vector<NetworkInterface> active = std::move(configuration->interfaces);
    std::erase_if(active, [](auto& i) { return i.isTunnel || i.type == InterfaceType::loopback; });
    for (const NetworkInterface& interface : active)
        logTunnelLine(fmt::format("Found interface: {}, index: {}, isUp: {}, hasIPv4: {}", interface.name,
                                  interface.index, interface.isUp, interface.hasAddress(AF_INET)));
    return active;
}

std::optional<std::string> bypassInterface(const std::vector<std::string>& preferred) {
    auto exists = [](const std::string& name) { return ::if_nametoindex(name.c_str()) != 0; };
    if (auto name = std::find_if(preferred.begin(), preferred.end(), exists); name != preferred.end()) {
        logTunnelLine("Using preferred interface: " + *name);
        return *name;
    }
    if (auto primary = getPrimaryInterface(); primary && exists(*primary)) {
        logTunnelLine("Using primary interface: " + *primary);
        return primary;
    }
    auto active = activeInterfaces();
    std::erase_if(active, [](auto& interface) { return !interface.isUp || !interface.hasAddress(AF_INET); });
    if (active.empty()) {
        logTunnelLine("No valid interface found for socket bypass", DiagLogFlag::error);
        return std::nullopt;
    }
    // A cable or Wi-Fi without a way out is no help to a machine that is online by its modem.
    auto rank = [](const NetworkInterface& interface) {
        return std::pair(!interface.leadsToInternet, !interface.isEthernetOrWifi());
    };
    auto best = std::min_element(active.begin(), active.end(), [&](auto& a, auto& b) { return rank(a) < rank(b); });
    logTunnelLine("Using first active interface with IPv4: " + best->name);
    return best->name;
}

} // namespace

std::optional<std::string> getDefaultGateway() {
    auto configuration = readConfiguration();
    if (!configuration) return std::nullopt;
    const auto& name = configuration->primaryInterface;
    const NetworkInterface* primary = name ? configuration->interface(*name) : nullptr;
    if (!primary) {
        logTunnelLine("Failed to get primary network service", DiagLogFlag::error);
        return std::nullopt;
    }
    if (primary->isTunnel) {
        logTunnelLine(fmt::format("Primary interface is tunnel ({}), looking for physical gateway", *name));
        if (auto router = physicalGateway(*configuration)) {
            logTunnelLine(fmt::format("Default gateway: {} (physical fallback)", *router));
            return router;
        }
    }
    if (!hasRouter(*primary)) {
        logTunnelLine("Failed to get router for primary service", DiagLogFlag::error);
        return std::nullopt;
    }
    logTunnelLine("Default gateway: " + primary->router->address);
    return primary->router->address;
}

std::optional<std::string> getPrimaryInterface() {
    auto configuration = readConfiguration();
    if (!configuration) return std::nullopt;
    const auto& name = configuration->primaryInterface;
    const NetworkInterface* primary = name ? configuration->interface(*name) : nullptr;
    if (!primary) {
        logTunnelLine("Failed to get primary interface", DiagLogFlag::error);
        return std::nullopt;
    }
    if (primary->isTunnel) {
        logTunnelLine(fmt::format("Primary interface is tunnel ({}), will use physical interface fallback", *name));
        return std::nullopt;
    }
    logTunnelLine("Primary interface: " + *name);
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
    auto physical = orderedPhysicalInterfaces(*configuration, path, AF_INET);
    if (physical.empty() || !physical.front().router) return std::nullopt;
    const NetworkInterface& interface = physical.front();
    std::vector<std::string> addresses;
    for (const auto& address : interface.addresses)
        if (address.family == AF_INET) addresses.push_back(address.text);
    return NetworkFingerprint{{interface.name, std::move(addresses)},
                              {interface.router->address, identityOf(*interface.router)}};
}

bool bypassTunnelForSocket(int descriptor, const std::optional<std::vector<std::string>>& preferredInterfaces) {
    auto name = bypassInterface(preferredInterfaces.value_or(std::vector<std::string>()));
    if (!name) return false;
    const std::uint32_t index = ::if_nametoindex(name->c_str()); // 0 when it has just vanished
    if (index && platform::bindToInterface(descriptor, AF_INET, index)) {
        logTunnelLine("Socket bypass successful on " + *name);
        return true;
    }
    if (index && platform::bindToInterface(descriptor, AF_INET6, index)) {
        logTunnelLine("Socket bypass successful (IPv6) on " + *name);
        return true;
    }
    logTunnelLine("Socket bypass failed on " + *name, DiagLogFlag::error);
    return false;
}

std::optional<std::string> resolveHostname(const std::string& host) {
    if (auto address = platform::resolveHost(host)) return platform::textOf(*address);
    logTunnelLine("Failed to resolve hostname: " + host, DiagLogFlag::error);
    return std::nullopt;
}

} // namespace kestovane::NetworkUtilities
