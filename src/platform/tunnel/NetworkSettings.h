#pragma once
// What a tunnel asks of the system's network while it is up.

#include <optional>
#include <string>
#include <vector>

namespace platform::tunnel {

struct IPv4Route {
    std::string destination;
    std::string subnetMask;
    std::optional<std::string> gateway;

    static IPv4Route defaultRoute() { return {"0.0.0.0", "0.0.0.0", {}}; }
    friend bool operator==(const IPv4Route&, const IPv4Route&) = default;
};

struct IPv6Route {
    std::string destination;
    int prefixLength = 0;

    static IPv6Route defaultRoute() { return {"::", 0}; }
    friend bool operator==(const IPv6Route&, const IPv6Route&) = default;
};

struct IPv4Settings {
    std::vector<std::string> addresses;
    std::vector<std::string> subnetMasks; // one for each address
    std::vector<IPv4Route> includedRoutes;
    std::vector<IPv4Route> excludedRoutes;
    friend bool operator==(const IPv4Settings&, const IPv4Settings&) = default;
};

/// Without an address, included routes swallow the traffic: nothing leaves beside the tunnel.
struct IPv6Settings {
    std::vector<std::string> addresses;
    std::vector<int> prefixLengths; // one for each address
    std::vector<IPv6Route> includedRoutes;
    std::vector<IPv6Route> excludedRoutes;
    friend bool operator==(const IPv6Settings&, const IPv6Settings&) = default;
};

struct DnsSettings {
    std::vector<std::string> servers;
    /// The domains that these servers answer; one empty text stands for all.
    std::vector<std::string> matchDomains;
    friend bool operator==(const DnsSettings&, const DnsSettings&) = default;
};

struct NetworkSettings {
    /// Nothing leaves and no name is looked up, except on the local network. The device takes all, as nobody reads from
    /// it; routes without a device would stop the tunnel's own connections, too.
    static NetworkSettings nothingLeaves() {
        const std::string self = "192.0.0.8", nobody = "192.0.0.170"; // reserved: no network has them
        return {.remoteAddress = "127.0.0.1",
                .dns = DnsSettings{{nobody}, {""}},
                .ipv4 = IPv4Settings{{self}, {"255.255.255.255"}, {IPv4Route::defaultRoute()}, {}},
                .ipv6 = IPv6Settings{{}, {}, {IPv6Route::defaultRoute()}, {}},
                .isBestEffort = true};
    }

    std::string remoteAddress;
    std::optional<DnsSettings> dns;
    std::optional<IPv4Settings> ipv4;
    std::optional<IPv6Settings> ipv6;
    std::optional<int> mtu;
    std::optional<int> overheadBytes;
    /// To hold traffic in: should the DNS servers or the packet filter not come into force, the rest still does.
    bool isBestEffort = false;
    friend bool operator==(const NetworkSettings&, const NetworkSettings&) = default;
};

} // namespace platform::tunnel
