/*
 * Builds the operations that obtain, confirm and renew tokens, and those that pass a login on to
 * another device. The first group shares a helper that adds the "/auth" prefix, the device headers
 * and a policy against cached answers. Which token an operation asks for follows from whether the
 * caller is already signed in.
 */
#include "KRAPI/Endpoint/Authorization.h"

#include "KRAPI/Endpoint/Header.h"
#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint {

using enum KRAPIAuthorizationTokenType;

namespace Authorization {

std::string Credentials::description() const {
    return "Credentials(username: \"" + username + "\", password: \"[REDACTED]\"";
}
std::string VerificationCode::description() const { return "VerificationCode(code: \"[REDACTED]\""; }
std::string LoginWithCodeHash::description() const { return "LoginWithCodeHash(hash: \"[REDACTED]\""; }

namespace {

// Without `token` the request carries no authorization marker, as for a login, where there is no
// token yet. Cached answers are refused because an old one could hold outdated tokens.
Endpointable operation(std::string path, std::optional<KRAPIAuthorizationTokenType> token,
                       std::optional<platform::Bytes> body) {
    return {.path = "/auth" + std::move(path),
            .authorizationType = token,
            .headers = externalAuthenticationHeaders(),
            .cachePolicy = CachePolicy::reloadIgnoringLocalAndRemoteCacheData,
            .body = std::move(body)};
}

} // namespace

Operation<KRAPITokens> getTokens(const Credentials& with) { return {operation("/login", {}, jsonData(with))}; }
// Needs the regular token, so tokens must have been obtained before the code can be confirmed.
Operation<> verifyTokensWithCode(const VerificationCode& with) {
    return {operation("/activate", regular, jsonData(with))};
}
Operation<KRAPITokens> remote(const LoginWithCodeHash& with) { return {operation("/remote", {}, jsonData(with))}; }
// The one operation here that asks for the refresh token; it sends no body.
Operation<KRAPITokens> renewTokens() { return {operation("/renew", refresh, {})}; }

} // namespace Authorization

namespace AuthorizationAccount {

Operation<> assign(const std::string& code) {
    return {{.path = "/account/authorization/assign",
             .authorizationType = regular,
             .body = jsonData(coding::Json{{"code", code}})}};
}
Operation<KRAPIAuthorizationHash> link() {
    return {{.path = "/account/authorization/link",
             .authorizationType = regular,
             .headers = externalAuthenticationHeaders()}};
}
// Asks for no token, because the device that wants the code is not signed in yet.
Operation<KRAPILoginWithCodeCredentials> create() { return {{.path = "/account/authorization/create"}}; }

} // namespace AuthorizationAccount

} // namespace kestovane::Endpoint
