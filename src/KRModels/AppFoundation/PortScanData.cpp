/*
 * Turns a stored port record into its checked form.
 */
#include "KRModels/AppFoundation/PortScanData.h"

#include <utility>

namespace kestovane {

std::optional<PortScanData> PortScanData::from(const PortScanDataEntity& entity) {
    // 65535 still passes; -1 and 65536 give nothing.
    if (!std::in_range<std::uint16_t>(entity.port)) return std::nullopt;
    // An unknown transport name counts as udp.
    return PortScanData{coding::fromRaw<KRVPNTransportLayer>(entity.transportLayer).value_or(KRVPNTransportLayer::udp),
                        static_cast<std::uint16_t>(entity.port), entity.isAvailable};
}

} // namespace kestovane
