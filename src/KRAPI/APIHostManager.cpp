/*
 * Starts with the deployment's host over https and rewrites requests to the current one.
 */
#include "KRAPI/APIHostManager.h"

#include "platform/Deployment.h"

namespace kestovane {

APIHostManager::APIHostManager()
    : APIHostManager(APIHost{{.scheme = "https", .host = platform::Deployment::current().apiHost}}) {}

platform::Result<> APIHostManager::adapt(platform::http::Request& request) const {
    // One copy for all three fields, so a concurrent change can't mix two hosts.
    const APIHost host = current();
    request.url.scheme = host.url.scheme;
    request.url.host = host.url.host;
    request.host = host.hostHeader.value_or("");
    return {};
}

} // namespace kestovane
