#pragma once

#include "KRLog/KRLogger.h"
#include "KRVPNShared/DNSResolver.h"
#include "platform/tunnel/UdpSession.h"

namespace kestovane {

/// Asks one DNS server for IPv4 addresses, through the tunnel. Safe from any thread. Released, it ends the lookups
/// under way with `queryTimeout`.
class UDPSessionDNSResolver final : public DNSResolverProtocol {
public:
    using OpenUdpSession =
        std::function<std::shared_ptr<platform::tunnel::UdpSession>(const std::string& host, const std::string& port)>;

    UDPSessionDNSResolver(const std::string& usingDNS, const std::string& port, const OpenUdpSession& udpSession,
                          const KRLogger& logger, platform::Clock& clock = platform::Clock::system());
    ~UDPSessionDNSResolver() override;

    /// Waits for the session to become viable, then for the answer; `queryTimeout` after `timeout` seconds in all. A
    /// name without an IPv4 address gives an empty list.
    platform::Promise<std::vector<std::string>> resolve(const std::string& hostname, double timeout) override;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace kestovane
