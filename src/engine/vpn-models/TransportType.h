#pragma once

#include <cstdint>
#include <string_view>

namespace engine::vpn_models {

/// What carries the control plane. Hosts and configurations may give any number; an unknown one works like tcp17000.
enum class TransportType : std::int64_t {
    any = 0,
    tcp17000 = 1,
    tcp443 = 2,
    quic443 = 3,
};

inline constexpr TransportType allTransports[] = {TransportType::tcp17000, TransportType::tcp443,
                                                  TransportType::quic443};

/// "Empty", "TCP 17000", "TCP 443", "QUIC 443" or "Unknown"
constexpr std::string_view String(TransportType transport) {
    switch (transport) {
    case TransportType::any: return "Empty";
    case TransportType::tcp17000: return "TCP 17000";
    case TransportType::tcp443: return "TCP 443";
    case TransportType::quic443: return "QUIC 443";
    }
    return "Unknown";
}

constexpr std::uint16_t portOf(TransportType transport) {
    return transport == TransportType::tcp443 || transport == TransportType::quic443 ? 443 : 17000;
}

} // namespace engine::vpn_models
