#pragma once
// What the content blocker needs to filter names without a VPN: settings that lead nothing but DNS into the tunnel, a
// resolver of the physical network to pass queries on to, and the road to the web-filter service.

#include "KRVPNShared/TunnelPreferences.h"
#include "platform/Context.h"
#include "platform/tunnel/PacketTunnelProvider.h"

namespace kestovane {

struct DNSProxyError {
    static platform::Error filterStartFailed(std::int64_t statusCode);
    static const platform::Error systemDNSAddressNotFound;
    static const platform::Error categoriesNotFound;
    static const platform::Error credentialsNotFound;
    static const platform::Error ipv6NetworkNotSupported;
};

struct WebContentBlockerFilterEndpoint {
    std::string serverUrl;
    std::optional<std::string> serverName; // for TLS, when the URL holds an address
    std::string resolutionSummary;         // for the log
};

class DNSProxyPacketTunnelManagerProtocol {
public:
    virtual ~DNSProxyPacketTunnelManagerProtocol() = default;
    /// Of the web-filter service.
    virtual std::string serverUrl() const = 0;
    virtual platform::tunnel::NetworkSettings makeTunnelNetworkSettings() const = 0;
    /// Has the host apply these. Blocks until it has answered, and fails with its error.
    virtual platform::Result<> updateTunnelSettings(platform::tunnel::ProviderHost& host) const = 0;
    /// "192.0.2.53:53" or "[fe80::1%eth0]:53". Blocks for up to some twenty seconds; ends early with the context.
    virtual platform::Result<std::string>
    getSupportedSystemDNSAddress(const platform::Context& context,
                                 const TunnelPreferencesProtocol& preferences) const = 0;
    /// At `address`, or at one of those in the preferences.
    virtual WebContentBlockerFilterEndpoint
    makeFilterEndpoint(const TunnelPreferencesProtocol& preferences,
                       const std::optional<std::string>& address = std::nullopt) const = 0;
};

/// Safe from any thread.
class DNSProxyPacketTunnelManager : public DNSProxyPacketTunnelManagerProtocol {
public:
    std::string serverUrl() const override;
    platform::tunnel::NetworkSettings makeTunnelNetworkSettings() const override;
    platform::Result<> updateTunnelSettings(platform::tunnel::ProviderHost& host) const override;
    platform::Result<std::string>
    getSupportedSystemDNSAddress(const platform::Context& context,
                                 const TunnelPreferencesProtocol& preferences) const override;
    WebContentBlockerFilterEndpoint makeFilterEndpoint(const TunnelPreferencesProtocol& preferences,
                                                       const std::optional<std::string>& address) const override;

    /// Where the system's resolver asks, in its order. Never the blocker itself.
    virtual std::vector<std::string> systemDnsServers() const;
    /// Whether this server knows the web-filter service's address, within a second.
    virtual bool resolvesFilterHost(const std::string& dnsServer) const;
    /// Whether the web-filter service takes a connection.
    virtual bool canReachServer(const platform::Context& context) const;
};

/// The routes that together cover every address of a family but one.
std::vector<platform::tunnel::IPv4Route> excludedIPv4Routes();
const std::vector<platform::tunnel::IPv6Route>& excludedIPv6Routes();

} // namespace kestovane
