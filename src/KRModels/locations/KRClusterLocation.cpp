/*
 * Builds the place part of a cluster in three nested steps: the location asks for its country, the
 * country for its region, and each adds a display name and a sort string made from it. An error
 * from an inner step is passed outwards unchanged, so a record without a region code or region
 * name yields no location at all.
 */
#include "KRModels/AppFoundation/Locale.h"
#include "KRModels/AppFoundation/LocalizedNames.h"
#include "KRModels/AppFoundation/StringHelpers.h"
#include "KRModels/locations/KRCluster.h"
#include "KRModels/locations/LocationCluster.h"
#include "Localizations/Regions.h"

namespace kestovane {

using platform::fail;
using platform::Result;
using Location = KRCluster::Location;
using Country = Location::Country;
using Region = Country::Region;

const platform::Error Location::Error::persistentLocationIsNil{"there is no location"};
const platform::Error Region::Error::persistentRegionIsNil{"there is no location"};
const platform::Error Region::Error::persistentRegionHasNoCode{"the location's region has no code"};
const platform::Error Region::Error::persistentRegionHasNoName{"the location's region has no name"};

Result<Region> Region::from(const LocationCluster* record) {
    // Only direct callers can meet this, as Country::from passes the address of a reference.
    if (!record) return fail(Error::persistentRegionIsNil);
    if (!record->regionCode) return fail(Error::persistentRegionHasNoCode);
    if (!record->region) return fail(Error::persistentRegionHasNoName);
    Region region{.code = *record->regionCode, .name = *record->region};
    // The region's code is itself the key of its translation.
    region.localizedName = L10n::tr(L10n::Regions::_table, region.code);
    region.sortString = normalized(region.localizedName, Locale::preferred());
    return region;
}

Result<Country> Country::from(const LocationCluster& record) {
    Result<Region> region = Region::from(&record);
    if (!region) return fail(region.error());
    // The initializers must keep the order of the fields in the struct; moving region behind
    // countryHasSingleLocation would not compile.
    Country country{.code = record.countryCode,
                    .name = record.country,
                    .lastConnectionDate = record.lastConnectionDate,
                    .region = std::move(*region),
                    .countryHasSingleLocation = record.countryHasSingleLocation,
                    .connectionsCount = record.connectionsCount};
    country.localizedName = L10n::localizedCountry(country.code);
    country.sortString = normalized(country.localizedName, Locale::preferred());
    return country;
}

Result<Location> Location::from(const LocationCluster* record, const std::optional<std::string>& serverNumber,
                                const std::optional<std::string>& localizedName) {
    if (!record) return fail(Error::persistentLocationIsNil);
    Result<Country> country = Country::from(*record);
    if (!country) return fail(country.error());
    Location location{.code = record->countryCode,
                      .name = record->location,
                      .serverNumber = serverNumber,
                      .country = std::move(*country)};
    if (localizedName) {
        location.localizedName = *localizedName;
    } else {
        location.localizedName = L10n::localizedCity(location.code, location.name);
        // "Berlin" with "#014" becomes "Berlin #014".
        if (serverNumber) location.localizedName += " " + *serverNumber;
    }
    // Made last, so that the server number, or the name the caller gave, takes part in sorting.
    location.sortString = normalized(location.localizedName, Locale::preferred());
    return location;
}

} // namespace kestovane
