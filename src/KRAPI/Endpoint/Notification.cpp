/*
 * Describes two GET requests made with the regular token; calling a function only builds an
 * Operation, which carries the path and the type of the answer.
 */
#include "KRAPI/Endpoint/Notification.h"

namespace kestovane::Endpoint {

using enum KRAPIAuthorizationTokenType;

// Asks past local and remote caches, whereas authorization() keeps the default policy.
Operation<std::vector<std::string>> Notification::me() {
    return {{.apiVersion = APIVersion::v2,
             .path = "/notification/me",
             .authorizationType = regular,
             .method = "GET",
             .cachePolicy = CachePolicy::reloadIgnoringLocalAndRemoteCacheData}};
}
Operation<KRAPINotificationAuthorization> Notification::authorization() {
    return {{.path = "/notification/authorization", .authorizationType = regular, .method = "GET"}};
}

} // namespace kestovane::Endpoint
