#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// What the VPN does by itself on a Wi-Fi network.
CODING_ENUM(WiFiNetworkConnectionType, int, (autoConnect, 0), (disconnect, 1), (ignore, 2))
inline constexpr WiFiNetworkConnectionType defaultWiFiNetworkConnectionType = WiFiNetworkConnectionType::ignore;

std::string title(WiFiNetworkConnectionType);

/// The rule for one network.
struct WiFiNetwork {
    std::string name;
    WiFiNetworkConnectionType type = defaultWiFiNetworkConnectionType;
    CODING_FIELDS(WiFiNetwork, name, type)
    friend bool operator==(const WiFiNetwork&, const WiFiNetwork&);
};

} // namespace kestovane
