/*
 * Sends a request that has already been built and settles a promise with the answer's body or a
 * `KVApiError`. `doRequestData` starts the request and leaves the rest to the queue of the shared
 * `State`, where `handleResponse` tells failed transport, success and errors of the API apart. The
 * header's templates decode what that promise brings.
 */
#include "KestovaneApiSDK/KVBaseApiClient.h"

namespace kestovane {

using platform::fail;
using platform::Result;
namespace http = platform::http;

KVBaseApiClient::KVBaseApiClient(http::Session session, std::shared_ptr<KVLoggerProtocol> logger)
    : state_(new State{std::move(session), std::move(logger)}) {}

platform::Promise<std::optional<platform::Bytes>> KVBaseApiClient::doRequestData(const Request& request) const {
    const Promise<std::optional<platform::Bytes>> answer;
    if (!request) {
        // A request that couldn't be built never reaches the session; the reason goes along as the
        // cause.
        answer.reject(KVApiError::unknown().asError({request.error()}));
        return answer;
    }
    http::Url shown = request->url;
    shown.query.clear(); // may hold the codes of a sign-in
    const auto response = state_->session.start(*request);
    // The queue holds the state until it is done, so the client may go.
    state_->queue.async([=, state = state_, url = shown.text()] {
        // Logged before `then` is attached, so this line precedes that of the answer even when the
        // answer is already there.
        if (state->logger) state->logger->logApiEvent("Request to \"" + url + "\"");
        response.then(state->queue, [=](const Result<http::Response>& outcome) {
            answer.settle(state->handleResponse(outcome, url));
        });
    });
    return answer;
}

Result<std::optional<platform::Bytes>> KVBaseApiClient::State::handleResponse(const Result<http::Response>& response,
                                                                              const std::string& url) const {
    using Kind = http::ClientError::Kind;
    if (!response) {
        const Kind kind = response.error().as<http::ClientError>()->kind;
        const bool isOffline = kind == Kind::notConnected || kind == Kind::connectionLost;
        // Kinds other than these three become `unknown`; the session's own error stays attached as
        // the cause.
        const KVApiError error = kind == Kind::explicitlyCancelled ? KVApiError::cancelled()
                                 : isOffline                       ? KVApiError::noInternet()
                                                                   : KVApiError::unknown();
        return fail(error.asError({response.error()}));
    }
    const int status = response->status;
    std::optional<platform::Bytes> body;
    // An empty 204 counts as a body, an empty 200 doesn't: `decoded` rejects the latter with "no
    // body", while the `doRequest` that only waits accepts both.
    if (!response->body.empty() || status == 204 || status == 205) body = response->body;
    if (logger) logger->logApiEvent("Response from: " + url + " with value: " + std::to_string(status));
    if (status >= 200 && status <= 299) return body;

    KVApiError error = mapError(body);
    // Has to follow `mapError`, which makes the whole record: the status received replaces one
    // that the body may state.
    error.statusCode = status;
    if (logger) logger->logApiEvent("error of \"" + url + "\": " + error.error.value_or(""));
    return fail(error.asError());
}

/// The error that the API describes in its answer.
KVApiError KVBaseApiClient::mapError(const std::optional<platform::Bytes>& body) {
    auto error = body ? coding::fromJson<KVApiError>(platform::textOf(*body)) : fail("no body");
    if (!error) return KVApiError::unknown();
    // The raw body is kept unless the decoded record brings `data` of its own.
    if (!error->data) error->data = body;
    return *error;
}

} // namespace kestovane
