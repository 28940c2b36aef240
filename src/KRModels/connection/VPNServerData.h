#pragma once
// The server of a connection, as the frameworks and the tunnel pass it around.

#include "AsyncVanto/QueueProtectedArray.h"
#include "KRModels/api/KRClusterType.h"
#include "KRModels/connection/KRVPNProtocol.h"
#include "platform/Uuid.h"

namespace kestovane {

struct VPNServer;

/// Copies share their list of addresses.
struct VPNServerData {
    std::optional<platform::Uuid> locationId;
    std::string serverAddress; // host name or address
    std::optional<std::string> restrictedServerAddress;
    std::optional<std::string> pubKey;
    std::optional<std::string> remoteIdentifier;
    std::optional<KRClusterType> type;
    std::optional<KRVPNProtocol> vpnProtocol; // of custom servers only
    QueueProtectedArray<std::string> ipsAddress;
    std::optional<std::string> fastestIp;
    std::optional<std::string> countryCode;
    std::optional<std::string> locationName;
    std::optional<std::string> multihopTransitlocationId;
    std::optional<platform::Uuid> skyvaLineExitLocationId;
    CODING_RECORD(VPNServerData, locationId, serverAddress, restrictedServerAddress, pubKey, remoteIdentifier, type,
                  vpnProtocol, ipsAddress, fastestIp, countryCode, locationName, multihopTransitlocationId,
                  skyvaLineExitLocationId)

    VPNServerData() = default;
    explicit VPNServerData(std::string serverAddress) : serverAddress(std::move(serverAddress)) {}
    /// A type or protocol that is unknown is absent.
    explicit VPNServerData(const VPNServer&);

    bool isCustom() const { return vpnProtocol.has_value(); }
};

} // namespace kestovane
