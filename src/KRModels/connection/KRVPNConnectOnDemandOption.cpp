/*
 * Turns a stored number into an on-demand choice, and a choice into English text.
 */
#include "KRModels/connection/KRVPNConnectOnDemandOption.h"

namespace kestovane {

using enum KRVPNConnectOnDemandOption;

KRVPNConnectOnDemandOption connectOnDemandOption(const std::optional<platform::Property>& stored) {
    auto number = stored ? stored->truncated<std::uint8_t>() : std::nullopt;
    if (!number) return off;
    // The list leaves out custom, so a stored 255 ends as off, just like an unknown 3, while 4
    // gives ethernetOnly.
    for (KRVPNConnectOnDemandOption option : coding::allCases<KRVPNConnectOnDemandOption>())
        if (coding::rawValue(option) == *number) return option;
    return off;
}

std::string description(KRVPNConnectOnDemandOption option) {
    switch (option) {
    case off: return "Off";
    case on: return "On";
    case wiFiOnly: return "Wi-Fi only";
    case ethernetOnly: return "Ethernet only";
    case custom: return "Custom";
    }
    return "";
}

} // namespace kestovane
