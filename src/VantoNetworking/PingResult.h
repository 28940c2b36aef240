#pragma once
// What a series of echoes is given, and what it gives back. Plain values.

#include "VantoNetworking/ICMPUtils.h"

#include <netinet/in.h>

namespace kestovane::VantoNetworking {

class AsyncPingerDelegate;

/// Where echoes go.
struct Destination {
    std::string host;
    sockaddr_in ipv4Address{};

    /// Any text that is no IPv4 address stands for 255.255.255.255.
    static Destination withIPv4Address(const std::string& text);
    std::string ip() const;
};

/// Times are in seconds. Negative ones count as 0; an infinite one never ends.
struct Config {
    Destination destination;
    double timeoutInterval = 0; // for the answer to each request
    double pingInterval = 0;    // from the end of an attempt to the next request
    std::int64_t targetCount = 0;
    /// Echoes go through this interface only. A name that no interface has binds them to none.
    std::optional<std::string> socketBindToInterface{};
    std::optional<std::int64_t> timeToLive{};
    std::int64_t payloadSize = 16;
    bool dontFragment = false;
    std::weak_ptr<AsyncPingerDelegate> delegate{};
};

/// One attempt.
struct PingResponse {
    std::uint16_t identifier = 0;
    std::optional<std::string> ipAddress;
    std::uint16_t sequenceIndex = 0;
    std::uint64_t attemptsCount = 0; // those before this one
    double duration = 0;
    std::optional<platform::Error> error;  // a PingError
    std::optional<std::int64_t> byteCount; // of the whole packet that came back
    std::optional<IPHeader> ipHeader;      // of the answer
};

/// The times from request to answer, in seconds.
struct Roundtrip {
    double minimum = 0, maximum = 0, average = 0, standardDeviation = 0;

    /// Nothing for no times.
    static std::optional<Roundtrip> of(const std::vector<double>& times);
};

/// What a pinger's responses come to.
template <class Response>
struct PingStatistics {
    std::vector<Response> responses;
    std::int64_t packetsTransmitted = 0;
    std::int64_t packetsReceived = 0;
    std::optional<Roundtrip> roundtrip; // when anything was answered

    PingStatistics() = default;
    PingStatistics(std::vector<Response> all, std::int64_t transmitted)
        : responses(std::move(all)), packetsTransmitted(transmitted) {
        std::vector<double> times;
        for (const Response& response : responses)
            if (!response.error) times.push_back(response.duration);
        packetsReceived = std::ssize(times);
        roundtrip = Roundtrip::of(times);
    }

    /// From 0 to 1; nothing when no packet was sent.
    std::optional<double> packetLoss() const {
        if (packetsTransmitted == 0) return std::nullopt;
        return 1 - static_cast<double>(packetsReceived) / static_cast<double>(packetsTransmitted);
    }
};

struct PingResult : PingStatistics<PingResponse> {
    std::uint64_t attemptsMade = 0;

    PingResult() = default;
    PingResult(std::vector<PingResponse> responses, std::uint16_t sequenceIndex, std::uint64_t attemptsCount)
        : PingStatistics(std::move(responses), sequenceIndex), attemptsMade(attemptsCount) {}
};

} // namespace kestovane::VantoNetworking
