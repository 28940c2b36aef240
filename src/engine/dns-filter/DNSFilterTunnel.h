#pragma once
// The DNS-only tunnel: while the VPN is paused, the computer sends its DNS queries into a tunnel interface. This
// reads them, answers blocked names itself and has a resolver answer the others.

#include "engine/dns-filter/Screening.h"
#include "engine/dns-filter/log/Logger.h"
#include "engine/dns/DNSClient.h"
#include "platform/packets/Tun.h"

namespace engine::dns_filter {

/// Runs once. One thread reads; what has to be waited for, the web-filter service or the resolver, holds up neither it
/// nor other queries.
class DNSFilterTunnel {
public:
    DNSFilterTunnel(platform::Descriptor tunnel, std::shared_ptr<Filter> filter,
                    std::unique_ptr<dns::DNSResolveClient> resolver, log::Logger logger);
    ~DNSFilterTunnel() { Close(); }

    /// Works on the caller's thread until `Close`, which is no error, or until the interface can't be read any more.
    /// Closes the tunnel at its end.
    platform::Result<> RoutineHandleTUNPackets();

    /// Once this has returned, no packet is taken from the interface. Also closes the filter. From any thread.
    void Close();

private:
    platform::Result<> readPackets();
    void handlePacket(platform::ByteView packet);
    platform::Result<Query> unpackDNSPacket(platform::ByteView packet) const;
    void answer(const Query& query, const Screening::Verdict& verdict);
    void resolve(const Query& query);
    platform::Result<> writeDNSResponse(const Query& query, const dns::Message& answer) const;
    /// After `Close` failures are a matter of course.
    void logFailure(const platform::Error& error, const Query& query) const;

    const platform::Tun tunnel_;
    const log::Logger logger_;
    platform::Context context_; // ends with `Close`
    std::mutex reading_; // held while packets are taken
    std::atomic<bool> closed_ = false;
    const std::unique_ptr<dns::DNSResolveClient> resolver_; // last, as their threads use the others
    Screening screening_;
};

} // namespace engine::dns_filter
