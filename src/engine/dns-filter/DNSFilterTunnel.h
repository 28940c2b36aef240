#pragma once
// The DNS-only tunnel: while the VPN is paused, the computer sends its DNS queries into a tunnel interface. This
// reads them, answers blocked names itself and has a resolver answer the others.

#include "engine/dns-filter/Filter.h"
#include "engine/dns-filter/log/Logger.h"
#include "engine/dns/DNSClient.h"
#include "platform/packets/Tun.h"

namespace engine::dns_filter {

/// Runs once. One thread reads; for each processor one filters, and may wait for the web-filter service, and one
/// resolves, and may wait for the resolver. Bounded queues join them.
class DNSFilterTunnel {
public:
    DNSFilterTunnel(platform::Descriptor tunnel, std::shared_ptr<Filter> filter,
                    std::shared_ptr<dns::DNSResolveClient> resolver, log::Logger logger);
    ~DNSFilterTunnel() { Close(); }

    /// Works on the caller's thread until `Close`, which is no error, or until the interface can't be read any more.
    /// Closes the tunnel at its end, and returns when all its threads have ended.
    platform::Result<> RoutineHandleTUNPackets();

    /// Once this has returned, no packet is taken from the interface. Also closes the filter, and ends the queries
    /// under way. From any thread.
    void Close();

private:
    struct dnsPacket {
        platform::Bytes packet;
        dns::Message message;
    };
    using Resolution = platform::Result<dns::Message> (Filter::*)(const dns::Message&);

    platform::Result<> readPackets();
    void handlePacket(platform::ByteView packet);
    platform::Result<dnsPacket> unpackDNSPacket(platform::ByteView packet) const;
    platform::Result<> enqueuePacket(dnsPacket packet);
    void routineFilter(int number);
    void routineResolve(int number);
    platform::Result<dns::Message> filterResolveBlocked(Resolution resolution, const dns::Message& query);
    platform::Result<dns::Message> resolverQuery(const dns::Message& query);
    platform::Result<> writeDNSResponse(const dnsPacket& packet, const dns::Message& answer);
    /// After `Close` failures are a matter of course.
    void logFailure(const platform::Error& error, const dns::Message& query) const;

    const platform::Tun tunnel_;
    const std::shared_ptr<Filter> filter_;
    const std::shared_ptr<dns::DNSResolveClient> resolver_;
    const log::Logger logger_;

    platform::Context context_; // ends with `Close`
    std::mutex reading_; // held while packets are taken
    std::atomic<bool> closed_ = false;
    platform::Channel<dnsPacket> filterQueue_{512};
    platform::Channel<dnsPacket> resolveQueue_{1024};
};

} // namespace engine::dns_filter
