/*
 * Turns identifiers into text for the settings store and parses them again, giving nothing when
 * the stored value is no text or a single identifier doesn't parse.
 */
#include "KRModels/AppFoundation/UuidBridges.h"

#include <ranges>

namespace kestovane {

using platform::Property;
using platform::Uuid;

std::optional<Property> DefaultsUUIDBridge::save(const Uuid& value) { return value.text(); }

std::optional<Uuid> DefaultsUUIDBridge::load(const Property& stored) {
    const std::string* text = stored.as<std::string>();
    return text ? Uuid::parse(*text) : std::nullopt;
}

std::optional<Property> DefaultsUUIDArrayBridge::save(const std::vector<Uuid>& values) {
    std::string text;
    // The comma goes in only once there is text before it, so a list of two has one comma and none
    // leads.
    for (const Uuid& value : values) text += (text.empty() ? "" : ",") + value.text();
    return text;
}

std::optional<std::vector<Uuid>> DefaultsUUIDArrayBridge::load(const Property& stored) {
    const std::string* text = stored.as<std::string>();
    if (!text) return std::nullopt;
    std::vector<Uuid> values;
    for (auto piece : std::views::split(*text, ','))
        if (auto value = Uuid::parse({piece.begin(), piece.end()})) values.push_back(*value);
    return values;
}

} // namespace kestovane
