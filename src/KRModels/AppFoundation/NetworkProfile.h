#pragma once
// What the application has learned of each network that the device joins.

#include "KRModels/AppFoundation/PortScanData.h"
#include "KRModels/connection/ControlTransportPreference.h"

#include <memory>

namespace kestovane {

class PrefetchedLocations;
struct DBNetworkProfile;

CODING_ENUM_NAMES(NetworkProfileType, ethernet, wifi, cellular)

/// The network that the device is on.
struct NetworkType {
    NetworkProfileType type{};
    std::string ssid; // of Wi-Fi networks
    friend bool operator==(const NetworkType&, const NetworkType&) = default;

    static NetworkType wifi(std::string ssid) { return {NetworkProfileType::wifi, std::move(ssid)}; }
    static NetworkType cellular() { return {NetworkProfileType::cellular, {}}; }
    static NetworkType ethernet() { return {NetworkProfileType::ethernet, {}}; }

    /// For the user's eyes.
    std::string name() const;
};

struct NetworkProfile {
    std::string name; // of Wi-Fi networks the SSID
    NetworkProfileType type{};
    std::optional<std::string> unrestrictedHost; // of the API
    std::shared_ptr<PrefetchedLocations> prefetchedLocations;
    std::vector<PortScanData> portScanData;
    std::optional<ControlTransportPreference> preferredTransport;
    std::optional<std::int32_t> preferredLinkMTU;

    /// What is unknown or out of range in a stored profile is left out; an unknown kind is Wi-Fi.
    static NetworkProfile from(const DBNetworkProfile&);
};

/// The current network, as the settings keep it.
struct NetworkProfileDescription {
    std::optional<std::string> name;
    NetworkProfileType type{};
    CODING_RECORD(NetworkProfileDescription, name, type)

    /// "wifi:HomeNet": what the network's stored profile is found by.
    std::string getNetworkName() const;
};

} // namespace kestovane
