#pragma once
// A server location as the object database keeps it: one of the service's, a combination of them, or the user's own.
// `KRCluster` is the value that the rest of the application works with.

#include "KRModels/api/KRClusterType.h"
#include "KRModels/locations/KRAPICluster.h"
#include "KRModels/locations/UnrestrictedServer.h"
#include "platform/Clock.h"

namespace kestovane {

struct KRCluster;
enum class LocationCellOptimalType;

/// What a location can be made from: one type of record serves the API and the SDK.
using KRAPIClusterProtocol = KRAPICluster;
using KRAPIUnrestrictedClusterDetailsProtocol = KRAPIUnrestrictedClusterDetails;

struct LocationCluster {
    std::string id;         // an upper-case UUID
    std::int64_t load = 0;  // as the service reports it
    std::string type;       // of `KRClusterType`
    std::string hostname;
    std::string countryCode;
    std::string country;
    std::string location; // the city
    std::vector<std::string> tags;
    bool isUnrestricted = false;
    std::int64_t connectionsCount = 0;
    std::optional<std::string> pubKey;
    std::optional<std::string> vpnProtocol; // of the user's own locations only
    std::optional<std::string> regionCode;
    std::optional<std::string> flagUrl;
    std::optional<std::string> region;
    std::optional<platform::Date> lastConnectionDate;
    bool countryHasSingleLocation = true;
    bool userCreatedLocation = false;
    bool isDeleted = false;
    bool isDedicatedIpRetired = false;
    platform::store::Link<LocationCluster> exitLocation; // of a multi-hop location
    platform::store::Link<LocationCluster> viaLocation;  // through which a routed location is reached
    std::vector<platform::store::Link<UnrestrictedServer>> unrestrictedServers;
    std::optional<std::string> dedicatedServerId;
    std::optional<std::string> dedicatedServerIp;
    bool isAvailable = true;
    CODING_RECORD(LocationCluster, id, load, type, hostname, countryCode, country, location, tags, isUnrestricted,
                  connectionsCount, pubKey, vpnProtocol, regionCode, flagUrl, region, lastConnectionDate,
                  countryHasSingleLocation, userCreatedLocation, isDeleted, isDedicatedIpRetired, exitLocation,
                  viaLocation, unrestrictedServers, dedicatedServerId, dedicatedServerIp, isAvailable)
    STORED_CLASS(LocationCluster, id)
    /// The service knows nothing of these.
    static constexpr std::string_view storedKept[] = {"connectionsCount", "lastConnectionDate", "isUnrestricted",
                                                      "flagUrl"};
    /// What the service's suggestions, tokens and combinations say of a location doesn't include these.
    static constexpr std::string_view storedKeptThroughLinks[] = {"vpnProtocol",          "countryHasSingleLocation",
                                                                  "userCreatedLocation",  "isDeleted",
                                                                  "isDedicatedIpRetired", "viaLocation",
                                                                  "isAvailable"};

    LocationCluster() = default;
    /// A location of the service. A multi-hop one takes its own data from the entry server, and has the rest as its
    /// exit location. `countryHasSingleLocation` is yours to set, once all locations are known.
    explicit LocationCluster(const KRAPICluster& krCluster, bool isExit = false, bool userCreatedLocation = false,
                             bool isDedicatedIP = false);
    /// Back from the value; what only the database knows has its defaults.
    LocationCluster(const KRCluster& krCluster, bool userCreatedLocation);
    /// Stands for "the fastest" or "the nearest" in the list of locations.
    LocationCluster(LocationCellOptimalType optimal, KRClusterType type);

    bool isTemporaryMultihopLocation() const;
    /// Whether the user set it up.
    bool isCustomLocation() const { return vpnProtocol.has_value(); }
    bool isWireguard() const { return vpnProtocol == "WireGuard®"; }
};

} // namespace kestovane
