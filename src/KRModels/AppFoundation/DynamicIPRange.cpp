#include "KRModels/AppFoundation/DynamicIPRange.h"

#include "Localizations/Countries.h"
#include "Localizations/DynamicIP.h"

namespace kestovane {

std::string countryCode(DynamicIPCountry country) { return std::string(coding::rawValue(country)); }

std::string localizedName(DynamicIPCountry country) {
    return L10n::tr(L10n::Countries::_table, coding::rawValue(country));
}

std::vector<DynamicIPCountry> countries(DynamicIPRegion region) {
    using enum DynamicIPCountry;
    constexpr DynamicIPCountry first[] = {unitedStates, argentina, unitedKingdom, belgium,  bulgaria,
                                          albania,      armenia,   algeria,       australia};
    static const std::vector all = coding::allCases<DynamicIPCountry>();
    auto begin = [&](std::size_t which) {
        return which < std::size(first) ? all.begin() + static_cast<int>(first[which]) : all.end();
    };
    auto which = static_cast<std::size_t>(region);
    return {begin(which), begin(which + 1)};
}

std::string displayName(DynamicIPRegion region) {
    switch (region) {
    case DynamicIPRegion::northAmerica: return L10n::DynamicIP::regionNorthAmerica();
    case DynamicIPRegion::southAmerica: return L10n::DynamicIP::regionSouthAmerica();
    case DynamicIPRegion::northEurope: return L10n::DynamicIP::regionNorthEurope();
    case DynamicIPRegion::westEurope: return L10n::DynamicIP::regionWestEurope();
    case DynamicIPRegion::eastEurope: return L10n::DynamicIP::regionEastEurope();
    case DynamicIPRegion::southEurope: return L10n::DynamicIP::regionSouthEurope();
    case DynamicIPRegion::asia: return L10n::DynamicIP::regionAsia();
    case DynamicIPRegion::africa: return L10n::DynamicIP::regionAfrica();
    case DynamicIPRegion::oceania: return L10n::DynamicIP::regionOceania();
    }
    return "";
}

std::string linkIdentifier(DynamicIPRegion region) { return "region:" + std::string(coding::rawValue(region)); }

ClickableItem clickableItem(DynamicIPRegion region) { return {displayName(region), linkIdentifier(region)}; }

std::optional<DynamicIPRange> DynamicIPRangeSegmentMapping::range(std::int64_t forIndex) {
    const auto ranges = coding::allCases<DynamicIPRange>();
    if (forIndex < 0 || forIndex >= std::ssize(ranges)) return std::nullopt;
    return ranges[static_cast<std::size_t>(forIndex)];
}

namespace DynamicIPRangeUnitMapper {

namespace {

/// The units of one kind, in the order of the ranges.
const std::array<DARESdnUnit::Fixed, 4>& units(UnitType type) {
    using enum DARESdnUnit::Fixed;
    static constexpr std::array rotators = {locationRotator, countryRotator, regionRotator, globalRotator};
    static constexpr std::array randomizers = {locationRandomizer, countryRandomizer, regionRandomizer,
                                               globalRandomizer};
    return type == UnitType::rotator ? rotators : randomizers;
}

std::optional<DynamicIPRange> range(const std::optional<DARESdnUnit>& unit, UnitType type) {
    for (DynamicIPRange range : coding::allCases<DynamicIPRange>())
        if (unit && *unit == DynamicIPRangeUnitMapper::unit(range, type)) return range;
    return std::nullopt;
}

} // namespace

DARESdnUnit unit(DynamicIPRange from, UnitType type) { return units(type)[static_cast<std::size_t>(from)]; }

std::optional<DynamicIPRange> rotatorRange(const std::optional<DARESdnUnit>& from) {
    return range(from, UnitType::rotator);
}
std::optional<DynamicIPRange> randomizerRange(const std::optional<DARESdnUnit>& from) {
    return range(from, UnitType::randomizer);
}
DynamicIPRange rotatorRange(const std::optional<DARESdnUnit>& from, std::optional<DynamicIPRange> lastSelectedRange) {
    return rotatorRange(from).value_or(lastSelectedRange.value_or(DynamicIPRange::city));
}
DynamicIPRange randomizerRange(const std::optional<DARESdnUnit>& from,
                               std::optional<DynamicIPRange> lastSelectedRange) {
    return randomizerRange(from).value_or(lastSelectedRange.value_or(DynamicIPRange::city));
}

} // namespace DynamicIPRangeUnitMapper

} // namespace kestovane
