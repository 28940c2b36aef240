/*
 * Completes a request in place before it is sent: one adaptor sets scheme and host by how the path
 * begins, the other the User-Agent header.
 */
#include "KestovaneApiSDK/KVRequestAdaptors.h"

namespace kestovane {

const platform::Error KVRequestHostAdaptorError::errorAdaptingURL("the request has no URL with this host");

platform::Result<> KVRequestHostAdaptor::adapt(platform::http::Request& request) const {
    const std::string& path = request.url.path;
    std::string host;
    if (path.starts_with("/v1/challenge/") || path.starts_with("/v2/oauth/"))
        host = apiHostData->defaultHost;
    else if (path.starts_with("/vpnstats"))
        host = apiHostData->vpnStatsHost;
    else if (path.starts_with("/sorvendal/v1/best"))
        host = apiHostData->systemEngineeringHost;
    else
        host = apiHostData->host();

    const auto url = platform::http::Url::parse(apiHostData->scheme + "://" + host);
    // Refuses a host that the parser reads differently from how it is written: "a/b" would come
    // back as "a". The request is changed only after this check, so a failure leaves its URL as it
    // was.
    if (!url || url->host != host || host.empty()) return platform::fail(KVRequestHostAdaptorError::errorAdaptingURL);
    request.url.scheme = url->scheme;
    request.url.host = host;
    return {};
}

platform::Result<> KVCustomUserAgentAdaptor::adapt(platform::http::Request& request) const {
    request.headers.set("User-Agent", userAgentFactory->createApiClientUserAgent());
    return {};
}

} // namespace kestovane
