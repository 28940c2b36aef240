#pragma once
// The requests to the REST API that take more than `api.send(Endpoint::…)`.

#include "KRAPI/Endpoint/Server.h"
#include "KRAPI/Endpoint/UserAccount.h"
#include "KRAPI/KRAPIManager.h"

namespace kestovane::KRAPIRequest {

namespace Account::User {
/// Where the user's install came from goes along when both identifiers are known.
platform::Result<> create(const KRAPIManager& api, const Endpoint::UserAccount::Credentials& with,
                          const std::optional<std::string>& appsFlyerID, const std::optional<platform::Uuid>& idfa,
                          const platform::Context& context = platform::Context());
} // namespace Account::User

namespace Server {
/// To tell answers to `Endpoint::Server::user` from others.
std::optional<std::string> userEndpointPath();

/// The locations know whether their country has others.
namespace Suggest {
platform::Result<std::vector<KRAPICluster>> regular(const KRAPIManager& api, const KRAPIServerSuggestionParameters&,
                                                    const platform::Context& context = platform::Context());
platform::Result<std::vector<KRAPICluster>> unrestricted(const KRAPIManager& api,
                                                         const KRAPIServerSuggestionParameters&,
                                                         const platform::Context& context = platform::Context());
} // namespace Suggest
} // namespace Server

} // namespace kestovane::KRAPIRequest
