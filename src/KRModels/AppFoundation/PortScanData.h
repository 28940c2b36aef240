#pragma once
// Which ports of the VPN were found open in a network.

#include "KRModels/connection/KRVPNProtocol.h"

namespace kestovane {

struct PortScanDataEntity;

struct PortScanData {
    KRVPNTransportLayer type;
    std::uint16_t port;
    bool isAvailable;
    friend bool operator==(const PortScanData&, const PortScanData&) = default;

    /// Nothing when the number is no port's.
    static std::optional<PortScanData> from(const PortScanDataEntity&);
};

/// The same as the object database keeps it, within a network's profile.
struct PortScanDataEntity {
    std::string transportLayer; // "udp" or "tcp"
    std::int64_t port = 0;
    bool isAvailable = false;
    CODING_RECORD(PortScanDataEntity, transportLayer, port, isAvailable)

    PortScanDataEntity() = default;
    explicit PortScanDataEntity(const PortScanData& from)
        : transportLayer(coding::rawValue(from.type)), port(from.port), isAvailable(from.isAvailable) {}
};

} // namespace kestovane
