#include "KRModels/locations/LocationCluster.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/locations/LocationCellType.h"

namespace kestovane {

LocationCluster::LocationCluster(const KRAPICluster& source, bool isExit, bool userCreatedLocation, bool isDedicatedIP)
    : userCreatedLocation(userCreatedLocation) {
    const bool isMultihop = source.type == coding::rawValue(KRClusterType::double_);
    const bool hasEntry = isMultihop && !isExit && source.transitCluster;
    const KRAPICluster& main = hasEntry ? *source.transitCluster : source;
    id = main.id.text();
    load = main.load;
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
    if (hasEntry) exitLocation = LocationCluster(source, true, false, false);
    for (const auto& server : main.unrestrictedDetails())
        unrestrictedServers.push_back(UnrestrictedServer{server.id.text(), server.entryIPValue()});
    if (source.dedicatedServer) {
        dedicatedServerId = source.dedicatedServer->id;
        dedicatedServerIp = source.dedicatedServer->ip;
    }
}

LocationCluster::LocationCluster(LocationCellOptimalType optimal, KRClusterType type)
    : id(platform::Uuid::random().text()), type(coding::rawValue(type)), location(coding::caseName(optimal)),
      regionCode(""), region("") {}

bool LocationCluster::isTemporaryMultihopLocation() const {
    return id == Constants::temporaryMultihopLocationId.text();
}

} // namespace kestovane
