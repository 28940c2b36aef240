/*
 * Wraps API calls that need a decision before sending or some work on the answer. Creating a user
 * picks one of two endpoints, and both kinds of server suggestion go through `suggestions`, which
 * completes the clusters after a successful call. All of them block, as `KRAPIManager::send` does.
 */
#include "KRAPI/KRAPIRequest.h"

namespace kestovane::KRAPIRequest {

using platform::Context;
using platform::Result;

Result<> Account::User::create(const KRAPIManager& api, const Endpoint::UserAccount::Credentials& with,
                               const std::optional<std::string>& appsFlyerID, const std::optional<platform::Uuid>& idfa,
                               const Context& context) {
    // One identifier alone isn't sent: with an `appsFlyerID` but no `idfa` the account is created
    // without tracking data.
    if (!appsFlyerID || !idfa) return api.send(Endpoint::UserAccount::create(with), context);
    return api.send(Endpoint::UserAccount::createWithId(with, TrackingData{appsFlyerID, idfa, {}}), context);
}

std::optional<std::string> Server::userEndpointPath() {
    // Taken from the endpoint itself, so the two can't drift apart. Empty when no URL can be
    // formed.
    const auto url = Endpoint::Server::user().asURL();
    return url ? std::optional(url->path) : std::nullopt;
}

namespace {

Result<std::vector<KRAPICluster>>
suggestions(const KRAPIManager& api, const Operation<std::vector<KRAPICluster>>& operation, const Context& context) {
    auto clusters = api.send(operation, context);
    if (!clusters) return clusters;
    // The flag is worked out from this answer's clusters alone, so it holds only within the
    // returned list.
    return KRAPICluster::resolveCountryHasSingleLocationFlag(*clusters);
}

} // namespace

Result<std::vector<KRAPICluster>> Server::Suggest::regular(const KRAPIManager& api,
                                                           const KRAPIServerSuggestionParameters& parameters,
                                                           const Context& context) {
    return suggestions(api, Endpoint::Server::Suggest::regular(parameters), context);
}
Result<std::vector<KRAPICluster>> Server::Suggest::unrestricted(const KRAPIManager& api,
                                                                const KRAPIServerSuggestionParameters& parameters,
                                                                const Context& context) {
    return suggestions(api, Endpoint::Server::Suggest::unrestricted(parameters), context);
}

} // namespace kestovane::KRAPIRequest
