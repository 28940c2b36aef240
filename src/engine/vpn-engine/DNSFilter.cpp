#include "engine/vpn-engine/DNSFilter.h"

#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "engine/log/Logger.h"
#include "engine/vpn-engine/Device.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace engine::vpn_engine {

using dns_filter::Filter;
using dns_filter::FilterError;
using platform::Bytes;
using platform::fail;
using platform::Result;

namespace {

constexpr std::size_t largestPacket = 1'500;

bool isCritical(const platform::Error& error) {
    const auto* known = error.as<FilterError>();
    return !known || known->IsCritical();
}

} // namespace

DNSFilter::DNSFilter(std::shared_ptr<Filter> filter, const Device& device)
    : filter_(std::move(filter)), device_(device) {
    const unsigned pairs = std::max(2u, std::thread::hardware_concurrency());
    for (unsigned number = 1; number <= pairs; ++number) {
        routines_.emplace_back("DNS filter remote", [=, this](const platform::Context&) {
            routine(remoteQueue_, "remote", number, &Filter::ResolveBlocked);
        });
        routines_.emplace_back("DNS filter local", [=, this](const platform::Context&) {
            routine(localQueue_, "local", number, &Filter::ResolveBlockedLocally);
        });
    }
}

void DNSFilter::Close() {
    std::lock_guard guard(closing_);
    remoteQueue_.close();
    localQueue_.close();
    filter_->Close();
    routines_.clear(); // what is still queued goes on to the server
}

Result<> DNSFilter::HandleDNSPacket(platform::ByteView packet, std::size_t offset) {
    const platform::ByteView request = packet.subspan(offset);
    dnsPacket query{Bytes(packet.begin(), packet.end()), {}};
    if (auto unpacked = query.message.Unpack(request); !unpacked)
        return fail(fmt::format("unpack req: {}; packet: [{}]", unpacked.error().text(), fmt::join(request, " ")));
    return enqueueDNSPacket(std::move(query));
}

Result<> DNSFilter::enqueueDNSPacket(dnsPacket packet) {
    if (remoteQueue_.tryPut(std::move(packet))) return {};
    log::Warn("{}", remoteQueue_.isClosed() ? "queue closed" : "queue full");
    if (localQueue_.tryPut(std::move(packet))) return {};
    return fail(localQueue_.isClosed() ? "queue closed" : "queue full");
}

void DNSFilter::routine(Queue& queue, const char* kind, unsigned number, Resolver resolver) {
    log::Debug("Routine: DNS filter {} {} - started", kind, number);
    while (auto packet = queue.take()) resolveQueued(*packet, resolver);
    log::Debug("Routine: DNS filter {} {} - stopped", kind, number);
}

void DNSFilter::resolveQueued(const dnsPacket& packet, Resolver resolver) {
    const int id = packet.message.Identifier;
    auto answer = (*filter_.*resolver)(packet.message);
    if (answer) {
        if (auto written = writeDNSResponse(packet, *answer); !written)
            log::Error("{}; id: {}", written.error().text(), id);
        return;
    }
    if (isCritical(answer.error())) log::Warn("resolve blocked: {}; id: {}", answer.error().text(), id);
    device_.SendToServer(packet.packet);
}

Result<> DNSFilter::writeDNSResponse(const dnsPacket& request, const dns::Message& answer) {
    Bytes message(65'535);
    auto packed = answer.Pack(message);
    if (!packed) return fail("pack resp", packed.error());
    Bytes packet(largestPacket);
    auto response = dnspacket::ResponseTo(packet, request.packet, *packed);
    if (!response) return fail(response.error());
    if (!device_.WriteToTunnel(*response)) return fail("write tun");
    return {};
}

} // namespace engine::vpn_engine
