#include "KRModels/locations/ClusterSelection.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "coding/Json.h"
#include "platform/Overloaded.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

using kestovane::ClusterSelection;
using Storable = ClusterSelection::Storable;

coding::Json coding::Codec<Storable>::encode(const Storable& selection) {
    return std::visit(
        platform::Overloaded{
            [](const Storable::Country& country) { return Json{{"country", country.code}}; },
            [](const Storable::Cluster& cluster) { return Json{{"cluster", cluster.id.text()}}; },
            [](ClusterSelection::OptimalType optimal) { return Json{{"optimal", coding::encode(optimal)}}; },
            [](const Storable::Region& region) { return Json{{"region", region.code}}; },
        },
        selection.choice);
}

platform::Result<Storable> coding::Codec<Storable>::decode(const Json& json, const Path& path) {
    // A member that can't be read is passed over.
    auto member = [&]<class T>(const char* key, std::type_identity<T>) -> std::optional<T> {
        auto found = json.find(key);
        if (found == json.end()) return std::nullopt;
        Result<T> value = coding::decode<T>(*found);
        return value ? std::optional<T>(std::move(*value)) : std::nullopt;
    };
    if (json.is_object()) {
        if (auto code = member("country", std::type_identity<std::string>())) return Storable{Storable::Country{*code}};
        if (auto type = member("optimal", std::type_identity<ClusterSelection::OptimalType>())) return Storable{*type};
        if (auto id = member("cluster", std::type_identity<platform::Uuid>())) return Storable{Storable::Cluster{*id}};
        if (auto code = member("region", std::type_identity<std::string>())) return Storable{Storable::Region{*code}};
    }
    if (json.is_string()) {
        const auto& text = json.get_ref<const std::string&>();
        if (auto id = platform::Uuid::parse(text)) return Storable{Storable::Cluster{*id}};
        if (auto type = fromRaw<ClusterSelection::OptimalType>(text)) return Storable{*type};
        if (kestovane::components(text, 1).size() == 2) {
            std::string code;
            icu::UnicodeString::fromUTF8(text).toUpper(icu::Locale::getRoot()).toUTF8String(code);
            return Storable{Storable::Country{code}};
        }
    }
    return platform::fail(decodingError(DecodingError::Kind::dataCorrupted, path, "Can't decode value"));
}
