#pragma once

#include "KRModels/connection/VPNServerData.h"

namespace kestovane {

/// A server as the object database keeps it, with the suggestions that it belongs to.
struct VPNServer {
    std::string serverAddress;
    std::optional<platform::Uuid> locationId;
    std::optional<std::string> restrictedServerAddress;
    std::optional<std::string> pubKey;
    std::optional<std::string> remoteIdentifier;
    std::optional<std::string> type;        // of `KRClusterType`
    std::optional<std::string> vpnProtocol; // of `KRVPNProtocol`
    std::vector<std::string> ipsAddress;
    std::optional<std::string> fastestIp;
    std::optional<std::string> countryCode;
    std::optional<std::string> locationName;
    CODING_RECORD(VPNServer, serverAddress, locationId, restrictedServerAddress, pubKey, remoteIdentifier, type,
                  vpnProtocol, ipsAddress, fastestIp, countryCode, locationName)

    VPNServer() = default;
    explicit VPNServer(std::string serverAddress) : serverAddress(std::move(serverAddress)) {}
    /// Without the locations that a connection takes on its way.
    explicit VPNServer(const VPNServerData&);

    bool isCustom() const { return vpnProtocol.has_value(); }
};

} // namespace kestovane
