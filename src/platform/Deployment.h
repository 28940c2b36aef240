#pragma once
// What belongs to an installation and not to the program: our hosts, the targets of network checks, the labels agreed
// on with our servers. Everything that needs such a value asks here.

#include "platform/Error.h"

#include <filesystem>

namespace platform {

/// To add a value, add a member here and a row to the table in Deployment.cpp. Our own hosts have reserved names and
/// documentation addresses as defaults: they lead nowhere until the installation's file names real ones.
struct Deployment {
    std::string apiHost = "api.tellun.example";
    std::string vpnStatsHost = "stats.tellun.example"; // takes the statistics of sessions
    std::string systemEngineeringHost = "routes.tellun.example"; // knows the best way through the network
    std::string webFilterUrl = "https://filter.tellun.example";
    std::string webFilterHost = "filter.tellun.example";
    std::string statusCheckHost = "status.tellun.example";

    /// The domains of the ordinary servers and of those with an address of one user's own.
    std::string productionDomainSuffix = ".prod.tellun.example";
    std::string dedicatedIpDomainSuffix = ".dip.tellun.example";

    /// What the system asks for names while the tunnel is up: as it is, or with advertisements and malware blocked.
    std::vector<std::string> dnsServers = {"192.0.2.10", "192.0.2.11"};
    std::vector<std::string> valLorinDnsServers = {"192.0.2.20", "192.0.2.21", "192.0.2.22"};
    std::string dnsOverHttpsUrl = "https://1.1.1.1/dns-query"; // anybody's, outside the tunnel

    /// The service that reroutes the traffic, as it is reached through the tunnel.
    std::string dareServiceIp = "10.14.0.1";

    /// The self-healing service. It is also a second peer of WireGuard connections: its key, and its address there.
    std::string selfHealHost = "heal.tellun.example";
    std::string selfHealAddress = "192.0.2.40";
    std::string wgPeer2PubKey = "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=";
    std::string wgPeer2ApiIP = "10.14.0.3";

    // Each answers pings; with the API's host, they tell whether the tunnel carries anything.
    std::string googlePingAddress = "8.8.8.8";
    std::string cloudflarePingAddress = "1.1.1.1";

    /// Host and port of each; one TCP connection to any of them through the tunnel proves that it works.
    std::vector<std::string> networkCheckTargets = {"1.1.1.1:53", "api.tellun.example:443", "www.tellun.example:443"};

    /// Where analytics events are counted: those of the direct flavour, and the others'.
    std::string analyticsIdentifierDirect;
    std::string analyticsIdentifier;

    // The servers use the same ones: of 29, 16 and 16 characters.
    std::string keyDerivationLabel = "tellun-hybrid-data-plane-key1";
    std::string clientToServerLabel = "tellun-c2s-data1";
    std::string serverToClientLabel = "tellun-s2c-data1";

    /// The file that the environment's TELLUN_DEPLOYMENT names, else /etc/tellun/deployment.conf, else the defaults.
    static Result<Deployment> installed();
    /// The running program's: the installed one, unless `setCurrent` came first. Read once; a file with a mistake is
    /// reported on standard error and left out.
    static const Deployment& current();
    /// Must come before anything has read a value that it changes.
    static void setCurrent(Deployment);

    /// Lines of "name = value", the names as above; several values of a list stand on one line, between blanks.
    /// A "#" begins a comment line.
    static Result<Deployment> parse(std::string_view text);
    static Result<Deployment> load(const std::filesystem::path&);
};

} // namespace platform
