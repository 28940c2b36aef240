/*
 * Builds the query for a user's experiments from the device's data and the preferred language,
 * with caching switched off on request.
 */
#include "KRAPI/Endpoint/Experiment.h"

#include "KRModels/AppFoundation/DeviceInfo.h"
#include "Localizations/PreferredLanguages.h"

namespace kestovane::Endpoint {

Operation<std::vector<KRABTest>> Experiment::getAbTests(const std::optional<std::string>& userId, bool ignoreCache) {
    const DeviceInfo& device = DeviceInfo::shared();
    // The list must not be empty, as `front()` requires. Only the language is sent: "pt-BR" gives
    // "pt", and a tag without '-' stays whole.
    const std::string tag = preferredLanguages().front(); // "pt-BR"
    Endpointable endpoint{.apiVersion = APIVersion::v2,
                          .path = "/experiment/experiments",
                          .method = "GET",
                          .queryItems = {{"userId", userId},
                                         {"identifier", device.getDeviceId()},
                                         {"locale", tag.substr(0, tag.find('-'))},
                                         {"device", device.getDeviceName()}}};
    if (ignoreCache) {
        // The headers ask caches along the way for a fresh answer; the policy below deals with the
        // local cache.
        endpoint.headers = {{"Cache-Control", "no-cache"}, {"Pragma", "no-cache"}};
        endpoint.cachePolicy = CachePolicy::reloadIgnoringLocalCacheData;
    }
    return {endpoint};
}

} // namespace kestovane::Endpoint
