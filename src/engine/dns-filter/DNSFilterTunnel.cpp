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

/// "[69 0 0 60]"
std::string bytesText(ByteView bytes) { return fmt::format("[{}]", fmt::join(bytes, " ")); }

/// "15:04:05.000"
std::string timeText() {
    const auto milliseconds = static_cast<std::int64_t>(platform::Clock::system().date().secondsSince1970 * 1000);
    const std::time_t seconds = milliseconds / 1000;
    std::tm local{};
    ::localtime_r(&seconds, &local);
    return fmt::format("{:02}:{:02}:{:02}.{:03}", local.tm_hour, local.tm_min, local.tm_sec, milliseconds % 1000);
}

/// Runs `action`, and says at its end how long it took.
template <class Action>
auto timed(const log::Logger& logger, std::string_view name, std::uint16_t id, const Action& action) {
    const platform::Instant start = platform::Clock::system().now();
    auto result = action();
    const auto elapsed = platform::Clock::system().now() - start;
    logger.LogDebug("{} {} finished; time elapsed: {}", name, id, coding::durationText(elapsed));
    return result;
}

Message serverFailResponse(const Message& query) {
    Message response = dns::NewResponse(query);
    response.ResponseCode = serverFailure;
    return response;
}

} // namespace

DNSFilterTunnel::DNSFilterTunnel(platform::Descriptor tunnel, std::shared_ptr<Filter> filter,
                                 std::shared_ptr<dns::DNSResolveClient> resolver, log::Logger logger)
    : tunnel_(std::move(tunnel)), filter_(std::move(filter)), resolver_(std::move(resolver)),
      logger_(std::move(logger)) {}

void DNSFilterTunnel::Close() {
    if (closed_.exchange(true)) return;
    logger_.LogInfo("Closing packet tunnel...");
    context_.cancel();
    {
        std::lock_guard waitForReader(reading_);
    }
    filter_->Close();
}

Result<> DNSFilterTunnel::RoutineHandleTUNPackets() {
    if (closed_) return fail("dns filter tunnel is closed");
    logger_.LogInfo("Starting packet tunnel...");

    std::vector<platform::Task<>> routines;
    const int processors = std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
    for (int number = 1; number <= processors; ++number) {
        routines.emplace_back("dns filter", [=, this](const Context&) { routineFilter(number); });
        routines.emplace_back("dns resolve", [=, this](const Context&) { routineResolve(number); });
    }
    Result<> result = readPackets();
    if (closed_) result = {};
    Close(); // what is still queued could not be answered
    return result;
}

Result<> DNSFilterTunnel::readPackets() {
    platform::TunReader reader(tunnel_);
    while (true) {
        pollfd watched[] = {{tunnel_.descriptor(), POLLIN, 0}, {context_.descriptor(), POLLIN, 0}};
        ::poll(watched, 2, -1);
        {
            std::lock_guard guard(reading_);
            if (closed_) return {};
            const int error = reader.fill();
            if (error != 0 && error != EAGAIN) return fail("tun read", platform::posixError(error));
        }
        for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) handlePacket(packet);
    }
}

void DNSFilterTunnel::handlePacket(ByteView bytes) {
    Result<dnsPacket> packet = unpackDNSPacket(bytes);
    if (!packet) return logger_.LogError("{}; packet: {}", packet.error().text(), bytesText(bytes));
    const std::uint16_t id = packet->message.Identifier;
    logger_.LogDebug("Handle packet {}; time: {}; {}", id, timeText(), bytesText(bytes));
    if (auto handed = enqueuePacket(std::move(*packet)); !handed && !closed_)
        logger_.LogError("{}; id: {}", handed.error().text(), id);
}

Result<DNSFilterTunnel::dnsPacket> DNSFilterTunnel::unpackDNSPacket(ByteView bytes) const {
    const std::ptrdiff_t index = dnspacket::IndexDNSMessage(bytes);
    if (index < 0) return fail("unsupported packet");
    dnsPacket packet{{bytes.begin(), bytes.end()}, {}};
    if (auto unpacked = packet.message.Unpack(bytes.subspan(static_cast<std::size_t>(index))); !unpacked)
        return fail("unpack req", unpacked.error());
    return packet;
}

Result<> DNSFilterTunnel::enqueuePacket(dnsPacket packet) {
    if (filterQueue_.tryPut(std::move(packet))) return {};
    logger_.LogWarning("filter queue is full");
    if (auto answer = filterResolveBlocked(&Filter::ResolveBlockedLocally, packet.message))
        return writeDNSResponse(packet, *answer);
    resolveQueue_.put(std::move(packet), context_);
    return {};
}

void DNSFilterTunnel::routineFilter(int number) {
    logger_.LogInfo("Routine: DNS filter {} - started", number);
    while (auto packet = filterQueue_.take(context_)) {
        auto answer = filterResolveBlocked(&Filter::ResolveBlocked, packet->message);
        if (!answer)
            resolveQueue_.put(std::move(*packet), context_);
        else if (auto written = writeDNSResponse(*packet, *answer); !written)
            logFailure(written.error(), packet->message);
    }
    logger_.LogInfo("Routine: DNS filter {} - stopped", number);
}

void DNSFilterTunnel::routineResolve(int number) {
    logger_.LogInfo("Routine: DNS resolve {} - started", number);
    while (auto packet = resolveQueue_.take(context_)) {
        auto answer = resolverQuery(packet->message);
        if (!answer) logFailure(answer.error(), packet->message);
        if (auto written = writeDNSResponse(*packet, answer ? *answer : serverFailResponse(packet->message)); !written)
            logFailure(written.error(), packet->message);
    }
    logger_.LogInfo("Routine: DNS resolve {} - stopped", number);
}

void DNSFilterTunnel::logFailure(const platform::Error& error, const Message& query) const {
    if (!closed_) logger_.LogError("{}; id: {}", error.text(), query.Identifier);
}

Result<Message> DNSFilterTunnel::filterResolveBlocked(Resolution resolution, const Message& query) {
    return timed(logger_, "Resolve blocked", query.Identifier, [&] {
        Result<Message> answer = (*filter_.*resolution)(query);
        if (!answer && !closed_) {
            const auto* known = answer.error().as<FilterError>();
            if (!known || known->IsCritical())
                logger_.LogWarning("resolve blocked: {}; id: {}", answer.error().text(), query.Identifier);
        }
        return answer;
    });
}

Result<Message> DNSFilterTunnel::resolverQuery(const Message& query) {
    return timed(logger_, "Resolve", query.Identifier, [&]() -> Result<Message> {
        Result<Message> answer = resolver_->Query(query, context_);
        if (!answer) return fail("resolve", answer.error());
        return answer;
    });
}

Result<> DNSFilterTunnel::writeDNSResponse(const dnsPacket& packet, const Message& answer) {
    constexpr std::size_t largestMessage = 65'535;
    const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(largestMessage);
    const auto packed = answer.Pack({buffer.get(), largestMessage});
    if (!packed) return fail("pack resp", packed.error());
    const auto response = dnspacket::ResponseTo(packet.packet, *packed);
    if (!response) return fail(response.error());
    if (closed_ || !tunnel_.write(*response)) return fail("tun write: the packet is lost");
    logger_.LogDebug("Written packet {}; time: {}", packet.message.Identifier, timeText());
    return {};
}

} // namespace engine::dns_filter
