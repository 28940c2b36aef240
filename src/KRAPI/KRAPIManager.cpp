/*
 * Sends the operations of the REST API and gives back the bodies of successful answers. The
 * constructor sets up a session whose adapters prepare each request; `exchange` builds the
 * request, sends it and checks the status. `send` then decodes the body, and `unreadable` rewords
 * a decoding failure.
 */
#include "KRAPI/KRAPIManager.h"

#include "BundleUtils/BundleUtils.h"
#include "KRAPI/ApiLogger.h"
#include "Localizations/PreferredLanguages.h"
#include "platform/http/Transport.h"

namespace kestovane {

using platform::Error;
using platform::fail;
using platform::Result;

http::Headers kr_default() {
    http::Headers headers = http::defaultHeaders(preferredLanguages());
    headers.set("Accept-Charset", "utf-8");
    headers.set("Accept", "application/json");
    return headers;
}

std::shared_ptr<http::RoundTripper> KRAPIManagerSettings::newTransport() {
    // Each call makes a separate pool of connections. Managers share one only when their settings
    // hold the same transport.
    return std::make_shared<http::Transport>(http::TransportOptions{.maxConnections = 6, .maxIdleConnections = 6});
}

// The cleaner has to follow the token adapter, which chooses the token by the markers that the
// cleaner removes. The default headers are made once, so a change of the preferred languages takes
// a new manager.
KRAPIManager::KRAPIManager(const KRAPIManagerSettings& settings)
    : session_({.transport = settings.transport,
                .defaultHeaders = kr_default(),
                .adapters = {
                    [hosts = settings.hosts](http::Request& request) { return hosts->adapt(request); },
                    userTokenRequestAdapter(settings.tokens),
                    customHTTPHeadersCleaner(),
                    [isReachable = settings.isReachable](http::Request&) -> Result<> {
                        // Asked anew for each request, so a manager made while offline works once
                        // the network is back.
                        if (isReachable()) return {};
                        return fail(Error::with(KRAPIError{KRAPIError::Kind::notConnected}, "no network"));
                    },
                },
                .timeout = platform::Duration::max()}) {} // each endpoint has its own

Result<platform::Bytes> KRAPIManager::exchange(const Endpointable& endpoint, const platform::Context& context) const {
    apiLogger().info(endpoint);
    Result<http::Request> request = endpoint.asURLRequest();
    if (!request) return fail(request.error());
    // The session itself sets no limit, so this one counts. The token source gets the same
    // context: time spent waiting for a token is taken from the request's.
    request->context = context.withTimeout(endpoint.timeout);
    Result<http::Response> response = session_.send(*request);
    if (!response) return fail(response.error());
    // Redirects and 304 are errors here too. The body moves into the error, where the caller finds
    // the service's reason.
    if (const int status = response->status; status < 200 || status > 299)
        return fail(
            Error::with(KRAPIError{KRAPIError::Kind::responseValidationFailed, status, {}, std::move(response->body)},
                        "the API answered with status " + std::to_string(status)));
    return std::move(response->body);
}

/// Says which key was wrong, and nothing of what the answer holds.
Error KRAPIManager::unreadable(const platform::Error& error) {
    using Kind = coding::DecodingError::Kind;
    // Needs an error that carries a `DecodingError`, as those of `coding::fromJson` in `send` do.
    const auto* cause = error.as<coding::DecodingError>();
    // For record "KRAPIUser", path "email" and a missing key the text becomes "KRAPIUser: email is
    // missing"; a wrong type at the top gives "the answer is of another kind".
    std::string reason = cause->path.empty() ? "the answer" : cause->record + ": " + cause->path;
    switch (cause->kind) {
    case Kind::keyNotFound: reason += " is missing"; break;
    case Kind::valueNotFound: reason += " is null"; break;
    case Kind::typeMismatch: reason += " is of another kind"; break;
    case Kind::dataCorrupted: reason += " can't be read"; break;
    }
    return Error::with(KRAPIError{KRAPIError::Kind::responseSerializationFailed, 0, reason}, reason);
}

} // namespace kestovane
