#include "KRModels/AppFoundation/DBNetworkProfile.h"

#include <utility>

namespace kestovane {

DBNetworkProfile::DBNetworkProfile(const NetworkProfile& profile)
    : name(NetworkProfileDescription{profile.name, profile.type}.getNetworkName()),
      type(coding::rawValue(profile.type)), unrestrictedHost(profile.unrestrictedHost),
      portScanData(profile.portScanData.begin(), profile.portScanData.end()),
      preferredLinkMTU(profile.preferredLinkMTU) {
    if (profile.prefetchedLocations) prefetchedLocations.emplace(*profile.prefetchedLocations);
    if (profile.preferredTransport) preferredTransport = coding::rawValue(*profile.preferredTransport);
}

NetworkProfile NetworkProfile::from(const DBNetworkProfile& stored) {
    NetworkProfile profile;
    // What follows the kind; a network without a name is called by its kind.
    std::string_view key = stored.name;
    key.remove_prefix(std::min(key.find_first_not_of(':'), key.size()));
    const std::size_t colon = key.find(':');
    profile.name = colon == key.npos || colon + 1 == key.size() ? key.substr(0, colon) : key.substr(colon + 1);

    profile.type = coding::fromRaw<NetworkProfileType>(stored.type).value_or(NetworkProfileType::wifi);
    profile.unrestrictedHost = stored.unrestrictedHost;
    if (stored.prefetchedLocations)
        if (auto locations = PrefetchedLocations::from(*stored.prefetchedLocations))
            profile.prefetchedLocations = std::make_shared<PrefetchedLocations>(std::move(*locations));
    for (const PortScanDataEntity& entity : stored.portScanData)
        if (auto scanned = PortScanData::from(entity)) profile.portScanData.push_back(*scanned);
    if (stored.preferredTransport)
        profile.preferredTransport = coding::fromRaw<ControlTransportPreference>(*stored.preferredTransport);
    if (stored.preferredLinkMTU && std::in_range<std::int32_t>(*stored.preferredLinkMTU))
        profile.preferredLinkMTU = static_cast<std::int32_t>(*stored.preferredLinkMTU);
    return profile;
}

} // namespace kestovane
