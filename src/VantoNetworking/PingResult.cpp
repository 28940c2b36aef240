#include "VantoNetworking/PingResult.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cmath>
#include <numeric>

namespace kestovane::VantoNetworking {

Destination Destination::withIPv4Address(const std::string& text) {
    Destination destination{text};
    destination.ipv4Address.sin_family = AF_INET;
    destination.ipv4Address.sin_addr.s_addr = ::inet_addr(text.c_str());
    return destination;
}

std::string Destination::ip() const {
    char text[INET_ADDRSTRLEN];
    return ::inet_ntop(AF_INET, &ipv4Address.sin_addr, text, sizeof text);
}

PingResult::PingResult(std::vector<PingResponse> all, std::uint16_t sequenceIndex, std::uint64_t attemptsCount)
    : responses(std::move(all)), attemptsMade(attemptsCount), packetsTransmitted(sequenceIndex) {
    std::vector<double> times;
    for (const PingResponse& response : responses)
        if (!response.error) times.push_back(response.duration);
    packetsReceived = static_cast<std::int64_t>(times.size());
    if (times.empty()) return;

    const auto count = static_cast<double>(times.size());
    auto [minimum, maximum] = std::minmax_element(times.begin(), times.end());
    const double average = std::accumulate(times.begin(), times.end(), 0.0) / count;
    double squares = 0;
    for (double time : times) squares += (time - average) * (time - average);
    roundtrip = {*minimum, *maximum, average, std::sqrt(squares / count)};
}

std::optional<double> PingResult::packetLoss() const {
    if (packetsTransmitted == 0) return std::nullopt;
    return 1 - static_cast<double>(packetsReceived) / static_cast<double>(packetsTransmitted);
}

} // namespace kestovane::VantoNetworking
