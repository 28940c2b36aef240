/*
 * Decides for each outgoing DNS query whether it is answered here or goes to the server.
 * `HandleDNSPacket` parses a copy of the packet and asks the screening, whose verdict comes at
 * once or later through the callback given in the constructor. Both ways end in `answers`, which
 * writes a reply into the tunnel or reports that the query passes.
 */
#include "engine/vpn-engine/DNSFilter.h"

#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "engine/log/Logger.h"
#include "engine/vpn-engine/Device.h"

namespace engine::vpn_engine {

using dns_filter::Query;
using dns_filter::Screening;
using platform::Bytes;
using platform::fail;
using platform::Result;

DNSFilter::DNSFilter(std::shared_ptr<dns_filter::Filter> filter, const Device& device)
    : device_(device), screening_(
                           std::move(filter),
                           [this](const Query& query, const Screening::Verdict& verdict) {
                               // By now the worker has let go of the packet, so a query that
                               // passes must be sent from here. `device_` is declared before
                               // `screening_` and is therefore set before this can run.
                               if (!answers(query, verdict)) device_.SendToServer(query.packet);
                           },
                           [](const std::string& line) { log::Debug("Routine: DNS filter remote {}", line); }) {}

bool DNSFilter::HandleDNSPacket(platform::ByteView packet, std::size_t offset) {
    const platform::ByteView request = packet.subspan(offset);
    // The whole IP packet is copied, as the query may outlive the call: its headers are needed to
    // address the reply, or to send the query on unchanged.
    Query query{Bytes(packet.begin(), packet.end()), {}};
    if (auto unpacked = query.message.Unpack(request); !unpacked) {
        log::Error("unpack req: {}; packet: {} bytes", unpacked.error().text(), request.size());
        return false;
    }
    const std::optional<Screening::Verdict> verdict = screening_.screen(query);
    // Without a verdict the query counts as taken, and the callback settles it later. With one,
    // the result of `answers` tells the worker whether to send the packet itself.
    return !verdict || answers(query, *verdict);
}

/// False when the query passes.
bool DNSFilter::answers(const Query& query, const Screening::Verdict& verdict) const {
    const int id = query.message.Identifier;
    if (!verdict) {
        // An error in place of an answer lets the query pass; just some of these errors are worth
        // a line in the log.
        if (dns_filter::isWorthAWarning(verdict.error()))
            log::Warn("resolve blocked: {}; id: {}", verdict.error().text(), id);
        return false;
    }
    if (auto written = writeDNSResponse(query, *verdict); !written)
        log::Error("{}; id: {}", written.error().text(), id);
    return true;
}

Result<> DNSFilter::writeDNSResponse(const Query& query, const dns::Message& answer) const {
    constexpr std::size_t largestPacket = 1'500;
    // The message is packed with room for any 16-bit length, but the reply that is built from it
    // has to fit into 1,500 bytes together with its headers.
    Bytes message(65'535);
    auto packed = answer.Pack(message);
    if (!packed) return fail("pack resp", packed.error());
    Bytes packet(largestPacket);
    auto response = dnspacket::ResponseTo(packet, query.packet, *packed);
    if (!response) return fail(response.error());
    if (!device_.WriteToTunnel(*response)) return fail("write tun");
    return {};
}

} // namespace engine::vpn_engine
