/*
 * Supplies the fixed values of an analytics event and lists its fields under wire names or
 * readable ones. Both listings walk the same field macro, so a field added there appears without
 * changes here.
 */
#include "KRModels/features/GoogleAnalyticsParameters.h"

#include "BundleUtils/BuildFlavour.h"
#include "coding/Json.h"
#include "platform/Deployment.h"

namespace kestovane {

std::string GoogleAnalyticsParameters::newEventId() { return ::platform::Uuid::random().text(); }

// Chosen once per process: a deployment that changed after the first call would not be noticed.
const std::string& GoogleAnalyticsParameters::trackingIdentifier() {
    const auto& deployment = ::platform::Deployment::current();
    static const std::string identifier =
        kDIRECT ? deployment.analyticsIdentifierDirect : deployment.analyticsIdentifier;
    return identifier;
}

const std::string& GoogleAnalyticsParameters::platformName() {
    static const std::string name = kDIRECT ? "macos_direct" : "macos";
    return name;
}

::platform::Result<> GoogleAnalyticsParameters::codingUpgrade(coding::Json& json, const coding::Path&) {
    // Drops the six fixed keys, so that JSON cannot replace the values of this build.
    for (std::string_view own : codingDefaults) json.erase(own);
    return {};
}

std::map<std::string, std::optional<std::string>> GoogleAnalyticsParameters::makeDictionary() const {
    std::map<std::string, std::optional<std::string>> values;
    codingFields([&](std::string_view key, auto member) { values.emplace(key, this->*member); });
    values.erase("eventId");
    return values;
}

std::map<std::string, std::string> GoogleAnalyticsParameters::makeReadableDictionary() const {
    std::map<std::string, std::string> values;
    // Steps in time with codingFields(), as both follow the macro's order. It must advance for
    // skipped fields too, or later names would shift.
    const std::string_view* name = fieldNames;
    codingFields([&](std::string_view key, auto member) {
        std::string_view readable = *name++;
        // Shortens two long field names; "uid" and "cid" are filtered out below, so the names do
        // not collide.
        if (key == "cd1") readable = "remoteUserId";
        if (key == "cd5") readable = "deviceId";
        if (key.starts_with("cd")) values.emplace(readable, std::optional<std::string>(this->*member).value_or(""));
    });
    return values;
}

} // namespace kestovane
