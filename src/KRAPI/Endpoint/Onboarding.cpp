/*
 * Builds the requests that fetch a device's onboarding configuration, report completed tasks and
 * start the onboarding again, all on version 2 of the API with the regular token.
 */
#include "KRAPI/Endpoint/Onboarding.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint {

using enum KRAPIAuthorizationTokenType;

Operation<platform::Bytes> Onboarding::getConfiguration(const std::string& deviceId,
                                                        const std::optional<std::string>& onboardingABTest) {
    // The device ID is escaped before it joins the path, so that it stays a single segment.
    Endpointable endpoint{.apiVersion = APIVersion::v2,
                          .path = "/proposal/onboarding/" + http::escapePathSegment(deviceId),
                          .authorizationType = regular,
                          .method = "GET"};
    // Without a group there is no query; a group that is present but empty is still sent.
    if (onboardingABTest) endpoint.queryItems = {{"group", onboardingABTest}};
    return {endpoint};
}
Operation<> Onboarding::postTasksCompleted(const std::vector<KRAPIOnboardingCompletedTask>& tasks) {
    // The list travels inside an object, under "tasks".
    return {{.apiVersion = APIVersion::v2,
             .path = "/proposal/onboarding/completed",
             .authorizationType = regular,
             .body = jsonData(coding::Json{{"tasks", coding::encode(tasks)}})}};
}
Operation<> Onboarding::resetOnboarding(const std::string& deviceId) {
    return {{.apiVersion = APIVersion::v2,
             .path = "/proposal/onboarding/reset/" + http::escapePathSegment(deviceId),
             .authorizationType = regular}};
}

} // namespace kestovane::Endpoint
