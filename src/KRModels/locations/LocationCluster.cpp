/*
 * Builds the stored record of a location from a service record, from the application's own value,
 * or as a placeholder for an optimal choice. The first two constructors call themselves for linked
 * locations, so one call yields a record together with its links. Fields that none of them sets,
 * such as the connection count, keep their defaults.
 */
#include "KRModels/locations/LocationCluster.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/locations/KRCluster.h"
#include "KRModels/locations/LocationCellType.h"

namespace kestovane {

LocationCluster::LocationCluster(const KRAPICluster& source, bool isExit, bool userCreatedLocation, bool isDedicatedIP)
    : userCreatedLocation(userCreatedLocation) {
    const bool isMultihop = source.type == coding::rawValue(KRClusterType::double_);
    // With a transit cluster, the record describes the entry: id, load, hostname and key come from
    // the transit, and the source becomes the exit. Without one, the source describes itself.
    const bool hasEntry = isMultihop && !isExit && source.transitCluster;
    const KRAPICluster& main = hasEntry ? *source.transitCluster : source;
    id = main.id.text();
    load = main.load;
    // `isExit` has to be tested first: the source of an exit record still has the multi-hop type.
    type = isExit          ? coding::rawValue(KRClusterType::exit)
           : isMultihop    ? coding::rawValue(KRClusterType::double_)
           : isDedicatedIP ? coding::rawValue(KRClusterType::dedicatedIp)
                           : std::string_view(main.type);
    hostname = main.connectionName;
    countryCode = main.countryCode;
    country = main.country;
    location = main.location;
    tags = main.tags;
    pubKey = main.pubKey;
    regionCode = main.regionCode;
    region = main.region;
    // Passing true turns `hasEntry` off in the nested call, which ends the recursion. The nested
    // record has the source's own id and the type `exit`.
    if (hasEntry) exitLocation = LocationCluster(source, true);
    for (const auto& server : main.unrestrictedDetails())
        unrestrictedServers.push_back(UnrestrictedServer{server.id.text(), server.entryIPValue()});
    // Read from the source and not from `main`, so an entry record carries the dedicated server
    // too.
    if (source.dedicatedServer) {
        dedicatedServerId = source.dedicatedServer->id;
        dedicatedServerIp = source.dedicatedServer->ip;
    }
}

LocationCluster::LocationCluster(const KRCluster& krCluster, bool userCreatedLocation)
    : id(krCluster.id.text()), load(krCluster.load.load), type(coding::rawValue(krCluster.type)),
      hostname(krCluster.hostname), countryCode(krCluster.location.country.code),
      country(krCluster.location.country.name), location(krCluster.location.name), pubKey(krCluster.pubKey),
      regionCode(krCluster.location.country.region.code), region(krCluster.location.country.region.name),
      countryHasSingleLocation(krCluster.location.country.countryHasSingleLocation),
      userCreatedLocation(userCreatedLocation) {
    for (const auto& tag : krCluster.tags) tags.push_back(tag.rawValue());
    // Links are followed until a cluster has none. Linked records aren't marked as created by the
    // user, whatever the outer one is.
    if (krCluster.skyvalineViaCluster) viaLocation = LocationCluster(*krCluster.skyvalineViaCluster, false);
    if (krCluster.exitCluster) exitLocation = LocationCluster(*krCluster.exitCluster, false);
    for (const auto& details : krCluster.unrestrictedDetails)
        unrestrictedServers.emplace_back(UnrestrictedServer{details.id.text(), details.entryIPValue});
    if (krCluster.dedicatedServer) {
        dedicatedServerId = krCluster.dedicatedServer->id;
        dedicatedServerIp = krCluster.dedicatedServer->ip;
    }
}

// The id is random, so two placeholders for one choice are different records. `location` holds the
// case name, such as "nearest", which optimalTypeFrom can read back.
LocationCluster::LocationCluster(LocationCellOptimalType optimal, KRClusterType type)
    : id(platform::Uuid::random().text()), type(coding::rawValue(type)), location(coding::caseName(optimal)),
      regionCode(""), region("") {}

bool LocationCluster::isTemporaryMultihopLocation() const {
    return id == Constants::temporaryMultihopLocationId.text();
}

} // namespace kestovane
