/*
 * Turns each call into a `KVApiEndpoint`, has that build the HTTP request, and passes the result
 * to the base class to send. Building can fail, and the failure travels in the same `Result` to
 * the base class, so no call here checks for it. The factory at the end puts together the session
 * that the requests go through: its adapters, retriers, default headers and transport.
 */
#include "KestovaneApiSDK/KVApiClient.h"

#include "KestovaneApiSDK/KVRequestAdaptors.h"
#include "Localizations/PreferredLanguages.h"

namespace kestovane {

using platform::Promise;
namespace http = platform::http;

Promise<KVApiClient::Body> KVApiClient::get(std::string path, Parameters parameters) const {
    return doRequestData(KVApiEndpoint::get(std::move(path), std::move(parameters)).asURLRequest());
}
Promise<KVApiClient::Body> KVApiClient::post(std::string path, Parameters parameters) const {
    return doRequestData(KVApiEndpoint::post(std::move(path), std::move(parameters)).asURLRequest());
}
Promise<KVApiClient::Body> KVApiClient::put(std::string path, Parameters parameters) const {
    return doRequestData(KVApiEndpoint::put(std::move(path), std::move(parameters)).asURLRequest());
}
// For a body that is not JSON: the bytes are sent unchanged under the given content type, and
// there are no parameters that could take their place.
Promise<KVApiClient::Body> KVApiClient::put(std::string path, platform::Bytes data, std::string contentType) const {
    return doRequestData(
        KVApiEndpoint::putWithData(std::move(path), std::move(data), std::move(contentType)).asURLRequest());
}

// The template argument names the type that the answer is decoded to, here and in the calls below.
Promise<std::vector<KVAPICluster>> KVApiClient::getAllLocations(const GetServerClustersAllParams& with) const {
    return doRequest<std::vector<KVAPICluster>>(KVApiEndpoint::getServerClustersAll(with).asURLRequest());
}
Promise<KVAPISkyvaline> KVApiClient::getSkyvalineLocation(const GetSkyvalineLocationParams& with) const {
    return doRequest<KVAPISkyvaline>(KVApiEndpoint::getSkyvalineLocations(with).asURLRequest());
}

Promise<ExternalAuthenticationState>
KVApiClient::getExternalAuthenticationState(ExternalAuthenticationType type,
                                            const GetExternalAuthenticationStateParams& with) const {
    return doRequest<ExternalAuthenticationState>(
        KVApiEndpoint::getExternalAuthenticationState(type, with).asURLRequest());
}
// Two types are named because the service may answer with either, hence a pair of optionals.
// Registration data means that `postExternalAuthenticationSignup` has to follow before there are
// tokens.
Promise<std::pair<std::optional<KVAPITokens>, std::optional<KVAPIRegistrationData>>>
KVApiClient::getExternalAuthenticationTokens(ExternalAuthenticationType type,
                                             const GetExternalAuthenticationTokensParams& with, Headers headers) const {
    return doRequest<KVAPITokens, KVAPIRegistrationData>(
        KVApiEndpoint::getExternalAuthenticationTokens(type, with, std::move(headers)).asURLRequest());
}
Promise<KVAPITokens> KVApiClient::postExternalAuthenticationSignup(const PostExternalAuthenticationSignupParams& params,
                                                                   Headers headers) const {
    return doRequest<KVAPITokens>(
        KVApiEndpoint::postExternalAuthenticationSignup(params, std::move(headers)).asURLRequest());
}

// Without a template argument nothing is decoded, and the promise tells only of success or
// failure.
Promise<> KVApiClient::postVpnSessionStats(const KVVPNSessionStats& stats) const {
    return doRequest(KVApiEndpoint::postVpnSessionStats(stats).asURLRequest());
}

std::shared_ptr<KVApiClient> KVApiClientFactory::createKVApiClient(
    std::shared_ptr<const UserAgentFactoryProtocol> userAgentFactory, std::vector<http::Adapter> adapters,
    std::vector<http::Retrier> retriers, const std::vector<KVRequestInterceptor>& interceptors,
    std::shared_ptr<const KVApiHostData> apiHostData, std::shared_ptr<http::RoundTripper> transport,
    std::shared_ptr<KVLoggerProtocol> logger) {
    const KVRequestHostAdaptor host{std::move(apiHostData)};
    const KVCustomUserAgentAdaptor userAgent{std::move(userAgentFactory)};
    // Both closures copy their adaptor, since they outlive this function. They go to the front in
    // this order: with given adapters a and an interceptor's b, a request passes host, user agent,
    // a, b. The adapters given by the caller thus see the request with its host already adapted.
    adapters.insert(adapters.begin(), {[=](http::Request& request) { return host.adapt(request); },
                                       [=](http::Request& request) { return userAgent.adapt(request); }});
    for (const auto& [adapt, retry] : interceptors) {
        // Either half of an interceptor may be empty and is then left out, so the session gets no
        // empty function to call.
        if (adapt) adapters.push_back(adapt);
        if (retry) retriers.push_back(retry);
    }
    // The preferred languages are read once, here. A client that should follow a later change of
    // them has to be created anew.
    return std::make_shared<KVApiClient>(
        http::Session({std::move(transport), http::defaultHeaders(preferredLanguages()), adapters, retriers}),
        std::move(logger));
}

} // namespace kestovane
