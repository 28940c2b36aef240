#include "engine/vpn-client/mtuprobe/MtuProbe.h"

#include "coding/Text.h"
#include "engine/log/Logger.h"
#include "platform/Bytes.h"
#include "platform/Descriptor.h"
#include "platform/packets/IcmpSocket.h"
#include "platform/packets/IpPacket.h"

#include <arpa/inet.h>
#include <array>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/ip_icmp.h>
#include <openssl/rand.h>
#include <poll.h>
#include <set>
#include <sys/socket.h>

namespace engine::mtuprobe {

using namespace std::chrono_literals;
using platform::Bytes;
using platform::ByteView;
using platform::Clock;
using platform::Descriptor;
using platform::fail;
using platform::Instant;
using platform::lastPosixError;
using platform::Result;

namespace {

constexpr int smallestPacket = 576;
constexpr int largestPacket = 1500;
constexpr int headers = 28; // IPv4 and ICMP
constexpr auto warmUpPause = 5ms;

using RunId = std::array<std::uint8_t, 8>;

Bytes echoRequest(std::uint16_t sequence, std::size_t dataLength, const RunId& run) {
    Bytes message(8 + dataLength);
    message[0] = ICMP_ECHO;
    message[6] = static_cast<std::uint8_t>(sequence >> 8);
    message[7] = static_cast<std::uint8_t>(sequence);
    std::copy(run.begin(), run.end(), message.begin() + 8);
    platform::writeChecksum(message, 2);
    return message;
}

/// The sequence number of an answer to this run. Some ICMP sockets deliver the IPv4 header too.
std::optional<int> parseEchoReply(ByteView packet, const RunId& run) {
    if (packet.size() >= 20 && packet[0] >> 4 == 4) {
        std::size_t header = (packet[0] & 15) * 4;
        if (header >= 20 && header <= packet.size()) packet = packet.subspan(header);
    }
    if (packet.size() < 16 || packet[0] != ICMP_ECHOREPLY || !std::equal(run.begin(), run.end(), packet.begin() + 8))
        return std::nullopt;
    return packet[6] << 8 | packet[7];
}

Result<Descriptor> newICMPConn(const std::function<bool(int)>& callback) {
    Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_ICMP));
    if (!socket) {
        // The system may keep the unprivileged kind from this user's group.
        auto raw = platform::openIcmpSocket();
        if (!raw) return raw;
        socket = std::move(*raw);
    }
    int dontFragment = IP_PMTUDISC_DO;
    if (::setsockopt(socket.get(), IPPROTO_IP, IP_MTU_DISCOVER, &dontFragment, sizeof dontFragment) < 0)
        return fail(lastPosixError("set don't-fragment"));
    if (callback) callback(socket.get());
    return socket;
}

/// One run: sends in turn, and reads answers during the pauses.
class Probe {
public:
    Probe(Descriptor socket, in_addr destination, std::vector<int> candidates, const Options& options)
        : socket_(std::move(socket)), candidates_(std::move(candidates)), options_(options),
          deadline_(clock_.after(options.Timeout)) {
        destination_.sin_family = AF_INET;
        destination_.sin_addr = destination;
    }

    Result<int> run() {
        if (RAND_bytes(runId_.data(), static_cast<int>(runId_.size())) != 1)
            return fail("no random bytes for the run identifier");
        // A packet that is too large for the path makes the system learn the path's MTU: later ones above it
        // then fail at once.
        send(0, largestPacket - headers);
        listen(clock_.after(warmUpPause));
        int failed = 0;
        for (int size : candidates_) {
            if (best_ > 0) break; // smaller ones tell nothing new
            if (clock_.now() >= deadline_ || !send(size, size - headers)) {
                ++failed;
                continue;
            }
            sent_.insert(size);
            listen(clock_.after(options_.SendInterval));
        }
        log::Debug("mtuprobe: send done: sent={} send-failed={}", sent_.size(), failed);
        askAgain();
        log::Debug("mtuprobe: finished, best={}", best_);
        return best_;
    }

private:
    bool send(int sequence, int dataLength) {
        Bytes request = echoRequest(static_cast<std::uint16_t>(sequence), dataLength, runId_);
        // An ICMP error that arrived for an earlier packet is reported here once, and nothing is sent.
        for (int attempt = 0; attempt < 2; ++attempt)
            if (::sendto(socket_.get(), request.data(), request.size(), 0,
                         reinterpret_cast<const sockaddr*>(&destination_), sizeof destination_) >= 0)
                return true;
        return false;
    }

    /// Waits for the first answer, and then asks for larger sizes again: they, or their answers, may have got lost by
    /// chance. The next larger one is the likeliest.
    void askAgain() {
        auto next = sent_.end();
        while (!isDecided() && clock_.now() < deadline_) {
            if (best_ > 0) {
                if (next == sent_.end() || *next <= best_) next = sent_.upper_bound(best_);
                send(*next, *next - headers);
                ++next;
            }
            listen(clock_.after(options_.SendInterval));
        }
    }

    /// Takes answers until `end`, or the run's deadline, which may come nearer meanwhile.
    void listen(Instant end) {
        while (clock_.now() < std::min(end, deadline_)) {
            pollfd ready{socket_.get(), POLLIN, 0};
            if (::poll(&ready, 1, clock_.pollTimeout(std::min(end, deadline_))) > 0) receive();
        }
    }

    void receive() {
        std::array<std::uint8_t, 128> buffer;
        sockaddr_in source{};
        socklen_t length = sizeof source;
        ssize_t count =
            ::recvfrom(socket_.get(), buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&source), &length);
        if (count < 0) {
            if (errno != EAGAIN) log::Debug("mtuprobe: read error: {}", platform::posixError(errno).text());
            return;
        }
        if (source.sin_addr.s_addr != destination_.sin_addr.s_addr) return;
        auto size = parseEchoReply({buffer.data(), static_cast<std::size_t>(count)}, runId_);
        if (!size || !sent_.contains(*size) || *size <= best_) return;
        if (best_ == 0) deadline_ = std::min(deadline_, clock_.after(options_.TimeoutAfterFirstReply));
        log::Debug("mtuprobe: reply: mtu={}", *size);
        best_ = *size;
    }

    /// True when no larger answer can come any more: larger ones are sent first.
    bool isDecided() const { return sent_.empty() || best_ == *sent_.rbegin(); }

    Clock& clock_ = Clock::system();
    Descriptor socket_;
    sockaddr_in destination_{};
    const std::vector<int> candidates_;
    const Options& options_;
    Instant deadline_;
    RunId runId_{};
    std::set<int> sent_;
    int best_ = 0; // the largest size that was answered
};

void applyDefaults(Options& options) {
    auto fill = [](auto& value, auto standard) {
        if (value < std::remove_reference_t<decltype(value)>(1)) value = standard;
    };
    fill(options.Min, 1280);
    fill(options.Max, largestPacket);
    fill(options.Timeout, 2s);
    fill(options.TimeoutAfterFirstReply, 500ms);
    fill(options.SendInterval, 5ms);
    fill(options.Step, 1);
}

} // namespace

Result<> Options::validate() const {
    if (Max < Min) return fail(fmt::format("mtuprobe: Min ({}) must be <= Max ({})", Min, Max));
    if (Min < smallestPacket) return fail(fmt::format("mtuprobe: Min ({}) must be >= {}", Min, smallestPacket));
    if (Max > largestPacket) return fail(fmt::format("mtuprobe: Max ({}) must be <= {}", Max, largestPacket));
    return {};
}

std::vector<int> candidates(const Options& options) {
    std::vector<int> sizes;
    int high = options.Max / options.Step * options.Step;
    if (high != options.Max) sizes.push_back(options.Max);
    for (int size = high; size >= options.Min; size -= options.Step) sizes.push_back(size);
    if (sizes.empty() || sizes.back() != options.Min) sizes.push_back(options.Min);
    return sizes;
}

Result<int> DiscoverMTU(const std::string& address, Options& options) {
    applyDefaults(options);
    if (auto valid = options.validate(); !valid) return fail(valid.error());
    in_addr destination{};
    in6_addr mapped{};
    if (::inet_pton(AF_INET6, address.c_str(), &mapped) == 1 && IN6_IS_ADDR_V4MAPPED(&mapped))
        std::copy_n(mapped.s6_addr + 12, 4, reinterpret_cast<std::uint8_t*>(&destination));
    else if (::inet_pton(AF_INET, address.c_str(), &destination) != 1)
        return fail(fmt::format("mtuprobe: \"{}\" is not an IPv4 address", address));

    std::vector<int> sizes = candidates(options);
    log::Debug("mtuprobe: probing {} with {} candidates in [{}..{}], timeout={}", address, sizes.size(), options.Min,
               options.Max, coding::durationText(options.Timeout));
    auto socket = newICMPConn(options.ConnCallback);
    Result<int> best = socket ? Probe(std::move(*socket), destination, std::move(sizes), options).run()
                              : Result<int>(fail(socket.error()));
    if (!best) return fail("mtuprobe: probe " + address, best.error());
    if (*best == 0) return fail("mtuprobe: no probe succeeded");
    return *best;
}

} // namespace engine::mtuprobe
