#pragma once
// The tunnel's settings as the VPN profile gives them, read anew at each start.

#include "KRModels/api/KRClusterType.h"
#include "PacketTunnel_Tellun/TellunVPNClient.h"
#include "platform/Error.h"
#include "platform/tunnel/ProviderProtocol.h"

namespace kestovane {

struct TellunTunnelConfiguration {
    /// Where the server's address comes from: the profile, or the tunnel's own look-up of the host name.
    CODING_NESTED_ENUM_NAMES(IPSource, app, tunnel)

    std::string username;
    std::string password;
    std::string serverHostname;
    std::optional<std::string> serverIP;
    std::optional<KRClusterType> serverType;
    std::vector<std::string> dnsServers;
    bool isVallorinEnabled = false;
    std::int32_t serverTimeout = 0;
    std::optional<std::int32_t> linkMTU;
    std::int32_t workerCount = 0;
    std::optional<ControlTransportPreference> preferredControlTransport;
    std::optional<std::string> selfhealingAPIAddress;
    std::optional<std::string> selfhealingAPIHostname;
    std::optional<std::int32_t> selfhealingAPIPort;
    std::optional<std::int32_t> selfhealingTimeout;
    std::optional<std::int32_t> selfhealingCheckInterval;

    /// Takes the password from the keychain. Fails with one of the errors below.
    static platform::Result<TellunTunnelConfiguration>
    from(const std::optional<platform::tunnel::ProviderProtocol>& protocolConfiguration);

    /// For the log: without names, passwords and numbers.
    std::string description() const;
};

struct TellunTunnelConfigurationError {
    static const platform::Error missingUsername;
    static const platform::Error missingPassword;
    static const platform::Error missingServerHostname;
    static const platform::Error missingServerTimeout;
    static const platform::Error missingWorkerCount;
    static const platform::Error invalidProtocolConfiguration;
};

/// What one connection attempt keeps.
struct TellunConnectionContext {
    std::string server;   // its name, which each attempt looks up; or its address
    std::string identity; // the name in its certificate
    std::optional<std::string> defaultGateway;
    std::vector<std::string> dnsServers;
    std::optional<std::int32_t> cachedLinkMTU;
    TellunVPNClient::Options vpnOptions; // with the address of the last attempt; none while the name has led nowhere
    std::optional<std::string> measuredServer = {}; // whom the cached link MTU leads to; none for the profile's

    /// Nothing when it must be measured.
    std::optional<std::int32_t> knownLinkMTU() const {
        const bool leadsElsewhere = measuredServer && measuredServer != vpnOptions.dynamicOptions.serverAddress;
        return leadsElsewhere ? std::nullopt : cachedLinkMTU;
    }
};

/// The password behind a profile's reference. Nothing for a missing, empty or unreadable one; the log says which.
std::optional<std::string> exctractPasswordFromKeychain(const std::optional<platform::Bytes>& having);

} // namespace kestovane
