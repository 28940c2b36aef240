#pragma once
// The API's records of server locations.

#include "coding/Record.h"
#include "platform/Uuid.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace kestovane {

struct KRAPIDedicatedServer {
    std::string ip;
    std::string id;
    CODING_RECORD(KRAPIDedicatedServer, ip, id)
};
using KRDedicatedServer = KRAPIDedicatedServer;

/// An entry server for regions where the location's own server can't be reached.
struct KRAPIUnrestrictedClusterDetails {
    struct EntryIP {
        std::string value; // enciphered
        CODING_RECORD(EntryIP, value)
    };
    platform::Uuid id;
    EntryIP entry;
    CODING_RECORD(KRAPIUnrestrictedClusterDetails, id, entry)

    const std::string& entryIPValue() const { return entry.value; }
    std::string description() const;
};

struct KRAPICluster {
    platform::Uuid id;
    std::string type; // a raw value of KRClusterType, or one that this version doesn't know
    std::optional<std::string> regionCode;
    std::optional<std::string> region;
    std::string countryCode;
    std::string country;
    std::string location;       // the city
    std::string connectionName; // the server's host name
    std::optional<std::string> pubKey;
    std::int64_t load = 0;
    std::vector<std::string> tags;
    std::optional<KRAPIDedicatedServer> dedicatedServer;
    /// Where a multi-hop connection enters. Copies share it.
    std::shared_ptr<KRAPICluster> transitCluster;
    std::optional<std::vector<KRAPIUnrestrictedClusterDetails>> info;
    std::optional<bool> _countryHasManyLocations;
    std::optional<bool> _countryHasManyLocationsInRestrictedMode;
    CODING_RECORD(KRAPICluster, id, type, regionCode, region, countryCode, country, location, connectionName, pubKey,
                  load, tags, dedicatedServer, transitCluster, info, _countryHasManyLocations,
                  _countryHasManyLocationsInRestrictedMode)

    KRAPICluster() = default;
    KRAPICluster(const KRAPICluster&) = default;
    KRAPICluster(KRAPICluster&&) = default;
    KRAPICluster& operator=(const KRAPICluster&) = default;
    KRAPICluster& operator=(KRAPICluster&&) = default;
    ~KRAPICluster();

    std::vector<KRAPIUnrestrictedClusterDetails> unrestrictedDetails() const {
        return info.value_or(std::vector<KRAPIUnrestrictedClusterDetails>());
    }

    // Whether the country has only this one location of the type. Before the flags are resolved, the first says no and
    // the second yes.
    bool countryHasSingleLocation() const { return !_countryHasManyLocations.value_or(true); }
    bool countryHasSingleLocationInRestrictedMode() const {
        return !_countryHasManyLocationsInRestrictedMode.value_or(false);
    }

    /// The same clusters with both flags settled. They depend on the whole list, so hand in all of a country.
    static std::vector<KRAPICluster> resolveCountryHasSingleLocationFlag(const std::vector<KRAPICluster>& clusters);
};

/// Locations that the service suggests: for most purposes, and for appearing to be abroad.
struct KRAPISuggestedLocations {
    std::vector<KRAPICluster> optimal;
    std::vector<KRAPICluster> foreign;
    CODING_RECORD(KRAPISuggestedLocations, optimal, foreign)
};

} // namespace kestovane
