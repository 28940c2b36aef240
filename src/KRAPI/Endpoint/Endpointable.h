#pragma once
// One operation of the REST API as a value: `Endpoint` has a function for each. `KRAPIManager` sends them.
//
//     auto user = api.send(Endpoint::UserAccount::getInfo({}));    // Result<KRAPIUser>

#include "coding/Enum.h"
#include "platform/http/Request.h"

namespace kestovane {

namespace http = platform::http;

enum class APIVersion { v1, v2, v3, v4 };

/// The token that an operation needs.
enum class KRAPIAuthorizationTokenType { regular, refresh };

/// Header fields that stand in for the token until the request is sent; the value is the name again.
CODING_ENUM(CustomHTTPHeaders, std::string_view,
            (requiresRegularAuthorization, "com.kestovane.fmwk.API.regularAuthorization"),
            (requiresRefreshTokenAuthorization, "com.kestovane.fmwk.API.refreshTokenAuthorization"))

using http::CachePolicy;

struct Endpointable {
    APIVersion apiVersion = APIVersion::v1;
    std::string path; // with escaped segments; may bring a query of its own
    std::optional<KRAPIAuthorizationTokenType> authorizationType{};
    std::string method = "POST";
    http::Headers headers{};
    CachePolicy cachePolicy = CachePolicy::useProtocolCachePolicy;
    std::vector<http::QueryItem> queryItems{};
    std::optional<platform::Bytes> body{}; // JSON, unless the headers say otherwise
    std::string secret{};                  // what no log line may show of the path

    platform::Duration timeout = std::chrono::minutes(1); // for all of it

    /// Without scheme and host.
    platform::Result<http::Url> asURL() const;
    /// With a marker where the token is to be.
    platform::Result<http::Request> asURLRequest() const;
    /// "POST /v1/auth/login", for logs.
    std::string description() const;
};

/// An operation and the record that answers it: void when only success matters, bytes when the answer is the caller's
/// to read.
template <class Answer = void>
struct Operation : Endpointable {};

} // namespace kestovane
