#pragma once
// When the system is to connect the VPN by itself.

#include "coding/Enum.h"
#include "platform/Property.h"

namespace kestovane {

CODING_ENUM(KRVPNConnectOnDemandOption, std::uint8_t, (off, 0), (on, 1), (wiFiOnly, 2), (ethernetOnly, 4),
            (custom, 255))

/// From a stored value. Anything that is none of `allCases` is `off`.
KRVPNConnectOnDemandOption connectOnDemandOption(const std::optional<platform::Property>&);

std::string description(KRVPNConnectOnDemandOption);
constexpr bool isOnDemandEnabled(KRVPNConnectOnDemandOption option) {
    return option != KRVPNConnectOnDemandOption::off;
}

} // namespace kestovane

/// What the user can choose, in the order it is offered.
template <>
inline std::vector<kestovane::KRVPNConnectOnDemandOption> coding::allCases<kestovane::KRVPNConnectOnDemandOption>() {
    using enum kestovane::KRVPNConnectOnDemandOption;
    return {on, ethernetOnly, wiFiOnly, off};
}
