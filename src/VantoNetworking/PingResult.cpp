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

std::optional<Roundtrip> Roundtrip::of(const std::vector<double>& times) {
    if (times.empty()) return std::nullopt;
    const auto count = static_cast<double>(times.size());
    auto [minimum, maximum] = std::minmax_element(times.begin(), times.end());
    const double average = std::accumulate(times.begin(), times.end(), 0.0) / count;
    double squares = 0;
    for (double time : times) squares += (time - average) * (time - average);
    return Roundtrip{*minimum, *maximum, average, std::sqrt(squares / count)};
}

} // namespace kestovane::VantoNetworking
