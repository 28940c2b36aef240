#pragma once

#include "KestovaneApiSDK/KVAPICluster.h"
#include "KestovaneApiSDK/KVAPITokens.h"
#include "KestovaneApiSDK/KVApiEndpoint.h"
#include "KestovaneApiSDK/KVApiHostData.h"
#include "KestovaneApiSDK/KVBaseApiClient.h"
#include "KestovaneApiSDK/UserAgentFactoryProtocol.h"

namespace kestovane {

/// For those who only send statistics.
class KVApiClientProtocol {
public:
    virtual ~KVApiClientProtocol() = default;
    virtual platform::Promise<> postVpnSessionStats(const KVVPNSessionStats&) const = 0;
};

/// The calls of the SDK.
///
///     client->getAllLocations({}).then(queue, [](const Result<std::vector<KVAPICluster>>& locations) { … });
class KVApiClient final : public KVBaseApiClient, public KVApiClientProtocol {
public:
    using KVBaseApiClient::KVBaseApiClient;
    using Parameters = KVApiEndpoint::Parameters;
    using Headers = KVApiEndpoint::Headers;
    using Body = std::optional<platform::Bytes>;

    // Any path of the API; the answer as it came.
    Promise<Body> get(std::string path, Parameters parameters) const;
    Promise<Body> post(std::string path, Parameters parameters) const;
    Promise<Body> put(std::string path, Parameters parameters) const;
    Promise<Body> put(std::string path, platform::Bytes data, std::string contentType) const;

    /// See `KVAPICluster::resolveCountryHasSingleLocationFlag` for what the answer leaves open.
    Promise<std::vector<KVAPICluster>> getAllLocations(const GetServerClustersAllParams& with) const;
    Promise<KVAPISkyvaline> getSkyvalineLocation(const GetSkyvalineLocationParams& with) const;

    // Signing in with an account elsewhere, step by step. The second gives tokens, or what the third needs.
    Promise<ExternalAuthenticationState>
    getExternalAuthenticationState(ExternalAuthenticationType, const GetExternalAuthenticationStateParams& with) const;
    Promise<std::pair<std::optional<KVAPITokens>, std::optional<KVAPIRegistrationData>>>
    getExternalAuthenticationTokens(ExternalAuthenticationType, const GetExternalAuthenticationTokensParams& with,
                                    Headers headers) const;
    Promise<KVAPITokens> postExternalAuthenticationSignup(const PostExternalAuthenticationSignupParams& params,
                                                          Headers headers) const;

    Promise<> postVpnSessionStats(const KVVPNSessionStats&) const override;
};

/// Adapts and retries.
struct KVRequestInterceptor {
    platform::http::Adapter adapt;
    platform::http::Retrier retry;
};

struct KVApiClientFactory {
    /// The adapters run after those for host and user agent, then the interceptors'; retriers come before interceptors
    /// too. `transport` carries the requests, and has the last word on the servers.
    static std::shared_ptr<KVApiClient> createKVApiClient(
        std::shared_ptr<const UserAgentFactoryProtocol> userAgentFactory, std::vector<platform::http::Adapter> adapters,
        std::vector<platform::http::Retrier> retriers, const std::vector<KVRequestInterceptor>& interceptors,
        std::shared_ptr<const KVApiHostData> apiHostData, std::shared_ptr<platform::http::RoundTripper> transport,
        std::shared_ptr<KVLoggerProtocol> logger);
};

} // namespace kestovane
