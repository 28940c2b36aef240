#include "KRModels/AppFoundation/UuidBridges.h"

#include <ranges>

namespace kestovane {

using platform::Property;
using platform::Uuid;

Property DefaultsUUIDBridge::serialize(const Uuid& value) { return value.text(); }

std::optional<Uuid> DefaultsUUIDBridge::deserialize(const Property& stored) {
    const std::string* text = stored.as<std::string>();
    return text ? Uuid::parse(*text) : std::nullopt;
}

Property DefaultsUUIDArrayBridge::serialize(const std::vector<Uuid>& values) {
    std::string text;
    for (const Uuid& value : values) text += (text.empty() ? "" : ",") + value.text();
    return text;
}

std::optional<std::vector<Uuid>> DefaultsUUIDArrayBridge::deserialize(const Property& stored) {
    const std::string* text = stored.as<std::string>();
    if (!text) return std::nullopt;
    std::vector<Uuid> values;
    for (auto piece : std::views::split(*text, ','))
        if (auto value = Uuid::parse({piece.begin(), piece.end()})) values.push_back(*value);
    return values;
}

} // namespace kestovane
