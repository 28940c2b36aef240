#pragma once

#include "engine/dns-filter/Screening.h"
#include "engine/vpn-engine/DNSPacketHandler.h"

namespace engine::vpn_engine {

class Device;

/// Answers queries for blocked names at once, on this computer; all others go on to the server. Whatever goes wrong,
/// the query passes.
class DNSFilter final : public DNSPacketHandler {
public:
    /// At work until it is closed, which also closes the category filter.
    DNSFilter(std::shared_ptr<dns_filter::Filter> filter, const Device& device);

    bool HandleDNSPacket(platform::ByteView packet, std::size_t offset) override;
    void Close() override { screening_.Close(); }

private:
    bool answers(const dns_filter::Query& query, const dns_filter::Screening::Verdict& verdict) const;
    platform::Result<> writeDNSResponse(const dns_filter::Query& query, const dns::Message& answer) const;

    const Device& device_;
    dns_filter::Screening screening_;
};

} // namespace engine::vpn_engine
