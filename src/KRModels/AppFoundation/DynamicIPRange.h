#pragma once
// Within which part of the world the VPN's exit address may change: one address after the other (a rotator), or a new
// one for each connection (a randomizer).

#include "KRModels/connection/DARESettings.h"

namespace kestovane {

CODING_ENUM_NAMES(DynamicIPRange, city, country, region, worldwide)

/// In the order of the regions: each region's countries stand together.
CODING_ENUM(DynamicIPCountry, std::string_view,
            // North America
            (unitedStates, "US"), (canada, "CA"), (mexico, "MX"), (puertoRico, "PR"), (panama, "PA"), (bahamas, "BS"),
            (belize, "BZ"), (greenland, "GL"),
            // South America
            (argentina, "AR"), (bolivia, "BO"), (brazil, "BR"), (chile, "CL"), (colombia, "CO"), (costaRica, "CR"),
            (ecuador, "EC"), (paraguay, "PY"), (peru, "PE"), (uruguay, "UY"), (venezuela, "VE"),
            // Northern Europe
            (unitedKingdom, "GB"), (denmark, "DK"), (estonia, "EE"), (finland, "FI"), (iceland, "IS"), (ireland, "IE"),
            (isleOfMan, "IM"), (latvia, "LV"), (liechtenstein, "LI"), (lithuania, "LT"), (norway, "NO"), (sweden, "SE"),
            (switzerland, "CH"),
            // Western Europe
            (belgium, "BE"), (france, "FR"), (germany, "DE"), (luxembourg, "LU"), (monaco, "MC"), (netherlands, "NL"),
            // Eastern Europe
            (bulgaria, "BG"), (czechRepublic, "CZ"), (hungary, "HU"), (moldova, "MD"), (poland, "PL"), (romania, "RO"),
            (slovakia, "SK"), (ukraine, "UA"),
            // Southern Europe
            (albania, "AL"), (andorra, "AD"), (austria, "AT"), (bosniaAndHerzegovina, "BA"), (croatia, "HR"),
            (greece, "GR"), (italy, "IT"), (malta, "MT"), (montenegro, "ME"), (northMacedonia, "MK"), (portugal, "PT"),
            (serbia, "RS"), (slovenia, "SI"), (spain, "ES"),
            // Asia
            (armenia, "AM"), (azerbaijan, "AZ"), (bangladesh, "BD"), (bhutan, "BT"), (brunei, "BN"), (cambodia, "KH"),
            (cyprus, "CY"), (georgia, "GE"), (hongKong, "HK"), (india, "IN"), (indonesia, "ID"), (israel, "IL"),
            (japan, "JP"), (kazakhstan, "KZ"), (laos, "LA"), (macau, "MO"), (malaysia, "MY"), (mongolia, "MN"),
            (myanmar, "MM"), (nepal, "NP"), (pakistan, "PK"), (philippines, "PH"), (singapore, "SG"),
            (southKorea, "KR"), (sriLanka, "LK"), (taiwan, "TW"), (thailand, "TH"), (turkey, "TR"),
            (unitedArabEmirates, "AE"), (uzbekistan, "UZ"), (vietnam, "VN"),
            // Africa
            (algeria, "DZ"), (egypt, "EG"), (ghana, "GH"), (morocco, "MA"), (nigeria, "NG"), (saudiArabia, "SA"),
            (southAfrica, "ZA"),
            // Oceania
            (australia, "AU"), (newZealand, "NZ"))

std::string countryCode(DynamicIPCountry);
std::string localizedName(DynamicIPCountry);

CODING_ENUM(DynamicIPRegion, std::string_view, (northAmerica, "north_america"), (southAmerica, "south_america"),
            (northEurope, "north_europe"), (westEurope, "west_europe"), (eastEurope, "east_europe"),
            (southEurope, "south_europe"), (asia, "asia"), (africa, "africa"), (oceania, "oceania"))

std::vector<DynamicIPCountry> countries(DynamicIPRegion);
std::string displayName(DynamicIPRegion);
/// "region:north_america"
std::string linkIdentifier(DynamicIPRegion);

/// A part of a text that the user can click.
struct ClickableItem {
    std::string text;
    std::string identifier;
};
ClickableItem clickableItem(DynamicIPRegion);

namespace DynamicIPRangeSegmentMapping {
/// The range that a segment of the selector stands for.
std::optional<DynamicIPRange> range(std::int64_t forIndex);
} // namespace DynamicIPRangeSegmentMapping

/// Each range has one unit of either kind.
namespace DynamicIPRangeUnitMapper {
enum class UnitType { rotator, randomizer };
DARESdnUnit unit(DynamicIPRange from, UnitType);

/// Nothing when the unit is not of that kind.
std::optional<DynamicIPRange> rotatorRange(const std::optional<DARESdnUnit>& from);
std::optional<DynamicIPRange> randomizerRange(const std::optional<DARESdnUnit>& from);
/// The last selected range then, and a city without one.
DynamicIPRange rotatorRange(const std::optional<DARESdnUnit>& from, std::optional<DynamicIPRange> lastSelectedRange);
DynamicIPRange randomizerRange(const std::optional<DARESdnUnit>& from, std::optional<DynamicIPRange> lastSelectedRange);
} // namespace DynamicIPRangeUnitMapper

} // namespace kestovane
