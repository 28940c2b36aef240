#pragma once
// Where the service network is to route the traffic: to a unit that changes the address from time to time, or
// over several hops.

#include "coding/Enum.h"
#include "platform/Error.h"

namespace kestovane {

/// One unit, by the text that the service knows it by. Equal texts are equal units.
class DARESdnUnit {
public:
    CODING_NESTED_ENUM(Fixed, std::string_view, (locationRotator, "location-rotator"),
                       (countryRotator, "country-rotator"), (regionRotator, "region-rotator"),
                       (globalRotator, "global-rotator"), (locationRandomizer, "location-randomizer"),
                       (countryRandomizer, "country-randomizer"), (regionRandomizer, "region-randomizer"),
                       (globalRandomizer, "global-randomizer"))
    using enum Fixed;

    DARESdnUnit(Fixed unit) : fixed_(unit), rawValue_(coding::rawValue(unit)) {}
    static DARESdnUnit dynamicMultihop(std::string sdnUnit) { return DARESdnUnit(std::move(sdnUnit)); }
    /// A text that names none of the fixed units is a multi-hop unit; only the empty one is nothing.
    static std::optional<DARESdnUnit> fromRawValue(const std::string&);

    const std::string& rawValue() const { return rawValue_; }
    /// Nothing for a multi-hop unit.
    std::optional<Fixed> fixed() const { return fixed_; }
    /// The server where a multi-hop unit leaves the network.
    std::optional<std::string> exitLocationHostname() const;

    friend bool operator==(const DARESdnUnit& a, const DARESdnUnit& b) { return a.rawValue_ == b.rawValue_; }

private:
    explicit DARESdnUnit(std::string sdnUnit) : rawValue_(std::move(sdnUnit)) {}
    std::optional<Fixed> fixed_;
    std::string rawValue_;
};

// An absent unit is none of them.
bool isRotator(const std::optional<DARESdnUnit>&);
bool isRandomizer(const std::optional<DARESdnUnit>&);
bool isRotatorOrRandomizer(const std::optional<DARESdnUnit>&);
bool isMultihop(const std::optional<DARESdnUnit>&);

struct DARESettings {
    std::optional<DARESdnUnit> dynamicIpUnit; // a rotator or randomizer
    std::optional<DARESdnUnit> multihopUnit;
    CODING_RECORD(DARESettings, dynamicIpUnit, multihopUnit)
    static platform::Result<> codingUpgrade(coding::Json&, const coding::Path&);

    /// Multi-hop wins over rotation.
    const std::optional<DARESdnUnit>& effectiveSdnUnit() const { return multihopUnit ? multihopUnit : dynamicIpUnit; }
    /// "EffectiveUnit: nil, rotatorUnit: OFF, multihopUnit: OFF"
    std::string debugDescription() const;
};

} // namespace kestovane

template <>
struct coding::Codec<kestovane::DARESdnUnit> {
    static Json encode(const kestovane::DARESdnUnit&);
    static platform::Result<kestovane::DARESdnUnit> decode(const Json&, const Path&);
};
