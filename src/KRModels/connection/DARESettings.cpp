/*
 * Sorts routing units into rotators, randomizers and multi-hop units, and moves them to and from
 * JSON. A unit with a fixed value is one of the first two kinds; a unit without one is multi-hop,
 * and the predicates rest on that.
 */
#include "KRModels/connection/DARESettings.h"

#include "coding/Json.h"
#include "platform/Deployment.h"

namespace kestovane {

std::optional<DARESdnUnit> DARESdnUnit::fromRawValue(const std::string& text) {
    if (text.empty()) return std::nullopt;
    if (auto fixed = coding::fromRaw<Fixed>(text)) return *fixed;
    // An unknown name is not refused: a misspelt "location-rotatr" becomes a multi-hop unit.
    return dynamicMultihop(text);
}

// The suffix of the current deployment is appended directly to the unit's text, with no separator
// put between them.
std::optional<std::string> DARESdnUnit::exitLocationHostname() const {
    if (fixed_) return std::nullopt;
    return rawValue_ + platform::Deployment::current().productionDomainSuffix;
}

// Compares by the order in which Fixed declares its values, so the rotators must stay in front of
// the randomizers and globalRotator must stay the last of them.
bool isRotator(const std::optional<DARESdnUnit>& unit) {
    return unit && unit->fixed() && *unit->fixed() <= DARESdnUnit::globalRotator; // the first four
}
bool isRandomizer(const std::optional<DARESdnUnit>& unit) { return isRotatorOrRandomizer(unit) && !isRotator(unit); }
bool isRotatorOrRandomizer(const std::optional<DARESdnUnit>& unit) { return unit && unit->fixed(); }
bool isMultihop(const std::optional<DARESdnUnit>& unit) { return unit && !unit->fixed(); }

std::string DARESettings::debugDescription() const {
    auto text = [](const std::optional<DARESdnUnit>& unit, const char* absent) {
        return unit ? unit->rawValue() : std::string(absent);
    };
    // The first entry repeats one of the other two, the one that effectiveSdnUnit picks.
    return "EffectiveUnit: " + text(effectiveSdnUnit(), "nil") + ", rotatorUnit: " + text(dynamicIpUnit, "OFF") +
           ", multihopUnit: " + text(multihopUnit, "OFF");
}

// Before there were units, there was one switch.
platform::Result<> DARESettings::codingUpgrade(coding::Json& json, const coding::Path& path) {
    // A key that holds null counts as absent, so it does not keep the old switch from being read.
    auto present = [&](const char* key) { return json.contains(key) && !json[key].is_null(); };
    // Either of the newer keys outranks the switch, which is then not even decoded.
    if (present("dynamicIpUnit") || present("multihopUnit") || !present("rotateIP")) return {};
    auto rotates = coding::decode<bool>(json["rotateIP"], coding::Path{&path, "rotateIP"});
    if (!rotates) return platform::fail(rotates.error());
    // True becomes "location-rotator"; false adds nothing, so both units stay absent. The old key
    // is left in the JSON.
    if (*rotates) json["dynamicIpUnit"] = coding::encode(DARESdnUnit(DARESdnUnit::locationRotator));
    return {};
}

} // namespace kestovane

using kestovane::DARESdnUnit;

coding::Json coding::Codec<DARESdnUnit>::encode(const DARESdnUnit& unit) { return unit.rawValue(); }

platform::Result<DARESdnUnit> coding::Codec<DARESdnUnit>::decode(const Json& json, const Path& path) {
    return decodeText<DARESdnUnit>(json, path, DARESdnUnit::fromRawValue, "a unit has a name");
}
