#pragma once
// Looks up names at the machine's own DNS servers, or at servers of the caller's choice. Caches nothing.

#include "platform/Dial.h"
#include "platform/Promise.h"

namespace kestovane {

/// One DNS server.
struct DNS {
    std::string server; // an address literal; IPv6 may have a zone: "fe80::1%eth0"
    std::optional<std::uint64_t> port{}; // 53 when absent, or beyond 65,535
};

struct CustomDNSResolverError {
    /// Equal, in the sense of `Error::is`, whatever the message.
    static platform::Error dnsQueryFailed(const std::string& msg);
    static const platform::Error fetchTXTFailed, noPeer1Endpoint, noData;
};

/// The lookups as other components hold them. The work runs on a thread of its own; the resolver may go meanwhile.
class CustomDNSResolverProtocol {
public:
    using Addresses = std::vector<std::string>;

    virtual ~CustomDNSResolverProtocol() = default;
    virtual platform::Promise<Addresses> resolveIPs(const std::string& domain) const = 0;
    virtual platform::Promise<Addresses> resolveIPv4AndIPv6(const std::string& domain) const = 0;
};

/// Never changes once made; safe from any thread.
class CustomDNSResolver final : public CustomDNSResolverProtocol {
public:
    /// Over the machine's own DNS servers, as they are now, and then `last`. The options can keep the questions out of
    /// a tunnel.
    explicit CustomDNSResolver(platform::DialOptions options = {}, const std::optional<std::string>& last = {});
    /// Over these, in their order. One that is no address literal is left out.
    explicit CustomDNSResolver(const DNS& first, const std::optional<DNS>& second = {},
                               const std::optional<DNS>& third = {});

    /// At most 10. Waits for nobody.
    Addresses getDnsServers() const;

    /// IPv4 addresses, possibly none. Blocks, as the next one does.
    platform::Result<Addresses> resolveIPs(const std::string& domain, const platform::Context& context) const;
    /// IPv4 addresses, then IPv6 ones. Fails only when there are none at all.
    platform::Result<Addresses> resolveIPv4AndIPv6(const std::string& domain, const platform::Context& context) const;

    platform::Promise<Addresses> resolveIPs(const std::string& domain) const override;
    platform::Promise<Addresses> resolveIPv4AndIPv6(const std::string& domain) const override;
    /// The texts of the domain's TXT records, possibly none.
    platform::Promise<std::vector<std::string>> fetchTXTRecords(const std::string& domain) const;

private:
    platform::Result<std::vector<std::string>> query(const std::string& domain, std::uint16_t type,
                                                     const platform::Context& context) const;
    std::vector<platform::SocketAddress> servers_;
    platform::DialOptions options_;
};

} // namespace kestovane
