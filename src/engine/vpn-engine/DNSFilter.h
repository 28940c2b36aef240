#pragma once

#include "engine/dns-filter/Filter.h"
#include "engine/vpn-engine/DNSPacketHandler.h"
#include "platform/Task.h"

namespace engine::vpn_engine {

class Device;

/// Answers queries for blocked names at once, on this computer; all others go on to the server. Under load it decides
/// from what it knows already, and whatever goes wrong, the query passes.
class DNSFilter final : public DNSPacketHandler {
public:
    /// At work until it is closed, which also closes the category filter.
    DNSFilter(std::shared_ptr<dns_filter::Filter> filter, const Device& device);
    ~DNSFilter() override { Close(); }

    platform::Result<> HandleDNSPacket(platform::ByteView packet, std::size_t offset) override;
    void Close() override;

private:
    struct dnsPacket {
        platform::Bytes packet;
        dns::Message message;
    };
    using Queue = platform::Channel<dnsPacket>;
    using Resolver = platform::Result<dns::Message> (dns_filter::Filter::*)(const dns::Message&);

    platform::Result<> enqueueDNSPacket(dnsPacket packet);
    void routine(Queue& queue, const char* kind, unsigned number, Resolver resolver);
    void resolveQueued(const dnsPacket& packet, Resolver resolver);
    platform::Result<> writeDNSResponse(const dnsPacket& request, const dns::Message& answer);

    const std::shared_ptr<dns_filter::Filter> filter_;
    const Device& device_;
    Queue remoteQueue_{512};  // the service may be asked
    Queue localQueue_{1'024}; // answered from the cache only
    std::mutex closing_;
    std::vector<platform::Task<>> routines_;
};

} // namespace engine::vpn_engine
