#pragma once
// How the checks of the network look up host names: through a resolver of their own, asked at a chosen DNS server.

#include "platform/Promise.h"

namespace kestovane {

struct PingerDNS {
    std::string dns; // the server's address
    std::string port;
};

class DNSResolverProtocol {
public:
    virtual ~DNSResolverProtocol() = default;
    /// The host's addresses; `timeout` is in seconds. The resolver must live until the promise is settled.
    virtual platform::Promise<std::vector<std::string>> resolve(const std::string& hostname, double timeout) = 0;
};

struct PingerDNSResolverInfo {
    std::vector<PingerDNS> dnsServers;
    std::function<std::shared_ptr<DNSResolverProtocol>(const PingerDNS&)> dnsResolver;
};

struct UDPSessionDNSResolverError {
    static const platform::Error anotherResolutionIsInProgress, errorSerializingDNSMessage, queryTimeout;
};

} // namespace kestovane
