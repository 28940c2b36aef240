#pragma once
// The calls of the SDK as values, each made by a function of its name.

#include "KRModels/connection/KVVPNSessionStats.h"
#include "coding/Json.h"
#include "platform/http/Request.h"

namespace kestovane {

/// Who vouches for a user that signs in without a password.
CODING_ENUM_NAMES(ExternalAuthenticationType, apple, google, microsoft)

/// Ties the steps of such a sign-in together.
struct ExternalAuthenticationState {
    std::string state;
    CODING_RECORD(ExternalAuthenticationState, state)
};

struct GetServerClustersAllParams {
    std::optional<std::string> countryCode;
    CODING_RECORD(GetServerClustersAllParams, countryCode)
};
struct GetExternalAuthenticationStateParams {
    std::string codeChallenge;
    std::optional<std::string> appPlatform;
    std::optional<std::string> clientId;
    CODING_RECORD(GetExternalAuthenticationStateParams, codeChallenge, appPlatform, clientId)
};
struct GetExternalAuthenticationTokensParams {
    std::string codeVerifier;
    std::string code;
    std::string state; // of the `ExternalAuthenticationState`
    std::optional<std::string> clientId;
    std::optional<std::string> tppv;
    CODING_RECORD(GetExternalAuthenticationTokensParams, codeVerifier, code, state, clientId, tppv)
};
struct GetSkyvalineLocationParams {
    std::optional<std::string> country; // its code
    std::optional<std::string> city;
    std::string closest; // the host name of the closest entry server
    CODING_RECORD(GetSkyvalineLocationParams, country, city, closest)
};
struct PostExternalAuthenticationSignupParams {
    std::string registrationToken;
    CODING_RECORD(PostExternalAuthenticationSignupParams, registrationToken)
};

struct KVApiEndpoint {
    using Parameters = std::optional<coding::Json>; // an object
    using Headers = platform::http::Headers;

    static KVApiEndpoint get(std::string path, Parameters parameters);
    static KVApiEndpoint post(std::string path, Parameters parameters);
    static KVApiEndpoint put(std::string path, Parameters parameters);
    static KVApiEndpoint putWithData(std::string path, platform::Bytes data, std::string contentType);
    static KVApiEndpoint delete_(std::string path, Parameters parameters);
    static KVApiEndpoint getServerClustersAll(const GetServerClustersAllParams&);
    static KVApiEndpoint getExternalAuthenticationState(ExternalAuthenticationType,
                                                        const GetExternalAuthenticationStateParams& params);
    static KVApiEndpoint getExternalAuthenticationTokens(ExternalAuthenticationType,
                                                         const GetExternalAuthenticationTokensParams& params,
                                                         Headers headers);
    static KVApiEndpoint getSkyvalineLocations(const GetSkyvalineLocationParams&);
    static KVApiEndpoint postExternalAuthenticationSignup(const PostExternalAuthenticationSignupParams& params,
                                                          Headers headers);
    static KVApiEndpoint postVpnSessionStats(const KVVPNSessionStats&);

    std::string method;
    std::string path;
    Parameters parameters{}; // in the body of POST and PUT, else in the query
    Headers headers{};
    platform::http::CachePolicy cachePolicy = platform::http::CachePolicy::useProtocolCachePolicy;
    std::optional<platform::Bytes> data{}; // a body as it is

    /// Without scheme and host. Fails when the parameters are no object.
    platform::Result<platform::http::Request> asURLRequest() const;
};

} // namespace kestovane
