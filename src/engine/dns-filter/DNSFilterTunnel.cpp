/*
 * Reads packets from a tunnel, has the DNS query in each one screened, and writes the response
 * back to the same tunnel. A verdict comes either at once from `screen` or later through the
 * callback given to the screening, and both ways lead to `answer`. A verdict that holds a message
 * is written as the response; one that holds an error sends the query to the resolver. The reading
 * routine keeps its thread until a read fails or Close is called, and closed_ stops later reads
 * and answers.
 */
#include "engine/dns-filter/DNSFilterTunnel.h"

#include "coding/Text.h"
#include "engine/dns-filter/dnspacket/DNSPacket.h"

#include <poll.h>

namespace engine::dns_filter {

using dns::Message;
using platform::ByteView;
using platform::Context;
using platform::fail;
using platform::Result;

namespace {

constexpr std::uint8_t serverFailure = 2;

/// "15:04:05.000"
std::string timeText() {
    // Whole milliseconds keep the fraction: 1.234 seconds become 1234, which splits into second 1
    // and 234 milliseconds.
    const auto milliseconds = static_cast<std::int64_t>(platform::Clock::system().date().secondsSince1970 * 1000);
    const std::time_t seconds = milliseconds / 1000;
    std::tm local{};
    ::localtime_r(&seconds, &local);
    return fmt::format("{:02}:{:02}:{:02}.{:03}", local.tm_hour, local.tm_min, local.tm_sec, milliseconds % 1000);
}

Message serverFailResponse(const Message& query) {
    Message response = dns::NewResponse(query);
    response.ResponseCode = serverFailure;
    return response;
}

} // namespace

DNSFilterTunnel::DNSFilterTunnel(platform::Descriptor tunnel, std::shared_ptr<Filter> filter,
                                 std::unique_ptr<dns::DNSResolveClient> resolver, log::Logger logger)
    : tunnel_(std::move(tunnel)), logger_(std::move(logger)), resolver_(std::move(resolver)),
      screening_(
          std::move(filter), [this](const Query& query, const Screening::Verdict& verdict) { answer(query, verdict); },
          [this](const std::string& line) { logger_.LogInfo("Routine: DNS filter {}", line); }) {
    context_.requireDescriptor();
}

void DNSFilterTunnel::Close() {
    // The first call does the work; a later one returns at once, perhaps before the first has
    // finished.
    if (closed_.exchange(true)) return;
    logger_.LogInfo("Closing packet tunnel...");
    context_.cancel();
    {
        // Waits for a read under way. Whoever takes this lock afterwards sees closed_ and leaves
        // without touching the tunnel.
        std::lock_guard waitForReader(reading_);
    }
    screening_.Close();
}

Result<> DNSFilterTunnel::RoutineHandleTUNPackets() {
    if (closed_) return fail("dns filter tunnel is closed");
    logger_.LogInfo("Starting packet tunnel...");
    Result<> result = readPackets();
    // Once closed, an error from reading is a result of the closing and is not reported.
    if (closed_) result = {};
    Close(); // what still waits could not be answered
    return result;
}

Result<> DNSFilterTunnel::readPackets() {
    platform::TunReader reader(tunnel_);
    while (true) {
        // The context's descriptor is watched as well so that cancelling ends a wait that has no
        // timeout.
        pollfd watched[] = {{tunnel_.descriptor(), POLLIN, 0}, {context_.descriptor(), POLLIN, 0}};
        ::poll(watched, 2, -1);
        {
            std::lock_guard guard(reading_);
            if (closed_) return {};
            const int error = reader.fill();
            // EAGAIN means that there was nothing to read, so the loop goes back to waiting.
            if (error != 0 && error != EAGAIN) return fail("tun read", platform::posixError(error));
        }
        // Handles what the read brought in, up to the empty packet that marks its end, before
        // waiting again. The lock is already free here, so Close need not wait for the handling.
        for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) handlePacket(packet);
    }
}

void DNSFilterTunnel::handlePacket(ByteView packet) {
    const Result<Query> query = unpackDNSPacket(packet);
    if (!query) return logger_.LogError("{}; packet: {} bytes", query.error().text(), packet.size());
    logger_.LogDebug("Handle packet {}; time: {}", query->message.Identifier, timeText());
    // Without a verdict here, the answer comes later through the screening's callback.
    if (const auto verdict = screening_.screen(*query)) answer(*query, *verdict);
}

Result<Query> DNSFilterTunnel::unpackDNSPacket(ByteView packet) const {
    const std::ptrdiff_t index = dnspacket::IndexDNSMessage(packet);
    if (index < 0) return fail("unsupported packet");
    // The query takes its own copy of the whole packet: it may wait long after the reader has
    // moved on, and the response is built from that packet.
    Query query{{packet.begin(), packet.end()}, {}};
    if (auto unpacked = query.message.Unpack(packet.subspan(static_cast<std::size_t>(index))); !unpacked)
        return fail("unpack req", unpacked.error());
    return query;
}

void DNSFilterTunnel::answer(const Query& query, const Screening::Verdict& verdict) {
    if (closed_) return;
    logger_.LogDebug("Resolve blocked {} finished; time elapsed: {}", query.message.Identifier,
                     coding::durationText(platform::Clock::system().now() - query.arrival));
    if (!verdict) {
        if (isWorthAWarning(verdict.error()))
            logger_.LogWarning("resolve blocked: {}; id: {}", verdict.error().text(), query.message.Identifier);
        resolve(query);
    } else if (auto written = writeDNSResponse(query, *verdict); !written) {
        logFailure(written.error(), query);
    }
}

// The time in `waiting` starts afresh, so the duration logged below covers the resolver alone and
// not the screening before it.
void DNSFilterTunnel::resolve(const Query& query) {
    // What waits for an answer: of a long message no more than that needs.
    const Query waiting{query.packet, serverFailResponse(query.message), platform::Clock::system().now()};
    // The callback may run after this function has returned, so it holds `waiting` by value. If
    // resolving fails, the prepared server failure is sent, and the client need not sit out its
    // own timeout.
    resolver_->Query(query.message, [=, this](const Result<Message>& answer) {
        logger_.LogDebug("Resolve {} finished; time elapsed: {}", waiting.message.Identifier,
                         coding::durationText(platform::Clock::system().now() - waiting.arrival));
        if (!answer) logFailure(platform::wrap("resolve", answer.error()), waiting);
        if (auto written = writeDNSResponse(waiting, answer ? *answer : waiting.message); !written)
            logFailure(written.error(), waiting);
    });
}

void DNSFilterTunnel::logFailure(const platform::Error& error, const Query& query) const {
    if (!closed_) logger_.LogError("{}; id: {}", error.text(), query.message.Identifier);
}

Result<> DNSFilterTunnel::writeDNSResponse(const Query& query, const Message& answer) const {
    // The largest length that a 16-bit field can state. The buffer is on the heap and not zeroed
    // first, which spares the stack and the time for each response.
    constexpr std::size_t largestMessage = 65'535;
    const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(largestMessage);
    const auto packed = answer.Pack({buffer.get(), largestMessage});
    if (!packed) return fail("pack resp", packed.error());
    const auto response = dnspacket::ResponseTo(query.packet, *packed);
    if (!response) return fail(response.error());
    if (closed_ || !tunnel_.write(*response)) return fail("tun write: the packet is lost");
    logger_.LogDebug("Written packet {}; time: {}", query.message.Identifier, timeText());
    return {};
}

} // namespace engine::dns_filter
