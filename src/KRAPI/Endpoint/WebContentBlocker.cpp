/*
 * Builds the requests that read and change web blocking for each device. The functions get their
 * request from `endpoint`, which asks for the regular user token and goes past the caches; only
 * `getDeviceConfig` may loosen the cache policy afterwards. Records travel as JSON bodies, and ids
 * are escaped before they join a path, so that a slash in one can't address something else.
 */
#include "KRAPI/Endpoint/WebContentBlocker.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint::WebContentBlocker {

namespace {

// Fields not named here, the timeout among them, keep the defaults of `Endpointable`. Calls that
// pass no body send none.
Endpointable endpoint(std::string method, std::string path, std::optional<platform::Bytes> body = {}) {
    return {.path = std::move(path),
            .authorizationType = KRAPIAuthorizationTokenType::regular,
            .method = std::move(method),
            .cachePolicy = CachePolicy::reloadIgnoringLocalAndRemoteCacheData,
            .body = std::move(body)};
}

// Ends in a slash, so what is appended must not begin with one.
const std::string settings = "/settings/web-blocker/";

} // namespace

Operation<platform::Bytes> getCategories(KRAPIWebContentBlockerCategoryType filter) {
    // The parameter hides the function of the same name, hence the qualifier. Nothing is put
    // between "categories" and the result, so the result has to bring its own separator.
    return {endpoint("GET", settings + "categories" + std::string(kestovane::filter(filter)))};
}
Operation<platform::Bytes> createDeviceConfig(const KRAPIWebContentBlockerDeviceConfigPatch& config) {
    return {endpoint("POST", settings + "device-configs", jsonData(config))};
}
Operation<platform::Bytes> patchDeviceConfig(const KRAPIWebContentBlockerDeviceConfigPatch& config) {
    return {endpoint("PATCH", settings + "device-configs/" + http::escapePathSegment(config.id.value_or("")),
                     jsonData(config))};
}
Operation<> deleteDeviceConfig(const std::string& configId) {
    return {endpoint("DELETE", settings + "device-configs/" + http::escapePathSegment(configId))};
}
Operation<> patchDeviceState(const std::string& configId, WebContentBlockerState state) {
    return {endpoint("PATCH", settings + "device-state/" + http::escapePathSegment(configId),
                     jsonData(coding::Json{{"state", coding::rawValue(state)}}))};
}
Operation<platform::Bytes> patchDeviceName(const KRAPICurrentDevice& device) {
    // The id goes out twice, in the path and in the body beside the name.
    return {endpoint("PATCH", "/token/user-device/" + http::escapePathSegment(device.id), jsonData(device))};
}
Operation<platform::Bytes> getDeviceConfig(const std::string& deviceId, bool ignoreCache) {
    auto operation = endpoint("GET", settings + "devices/" + http::escapePathSegment(deviceId) + "/config");
    // The strict policy of `endpoint` stays when the cache is to be ignored; otherwise the usual
    // HTTP caching rules decide.
    if (!ignoreCache) operation.cachePolicy = CachePolicy::useProtocolCachePolicy;
    return {operation};
}
Operation<platform::Bytes> getCurrentDevice() { return {endpoint("GET", "/token/user-device/current")}; }

} // namespace kestovane::Endpoint::WebContentBlocker
