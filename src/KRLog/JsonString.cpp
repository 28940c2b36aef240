#include "KRLog/JsonString.h"

#include "coding/Json.h"

namespace kestovane {

namespace {

std::optional<std::string> sortedText(const coding::Json& json) {
    try {
        return nlohmann::json(json).dump(2); // this type, unlike coding::Json, keeps keys sorted
    } catch (const nlohmann::json::exception&) {
        return std::nullopt; // a text in it is no UTF-8
    }
}

} // namespace

std::optional<std::string> jsonString(platform::ByteView bytes) {
    auto json = coding::parse({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    if (!json || !json->is_structured()) return std::nullopt;
    return sortedText(*json);
}

std::optional<std::string> jsonString(const coding::Json& object) {
    return object.is_object() ? sortedText(object) : std::nullopt;
}

} // namespace kestovane
