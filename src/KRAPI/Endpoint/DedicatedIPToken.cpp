/*
 * Builds the operations on dedicated IP tokens and the public keys that belong to them. Tokens and
 * keys travel in JSON bodies rather than in paths, which keeps them out of
 * `Endpointable::description()` and so out of log lines made from it.
 */
#include "KRAPI/Endpoint/DedicatedIPToken.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint::DedicatedIPToken {

using enum KRAPIAuthorizationTokenType;

namespace {

// The method is not set, so the default POST applies.
Endpointable post(std::string path, const coding::Json& body) {
    return {.path = std::move(path), .authorizationType = regular, .body = jsonData(body)};
}

} // namespace

Operation<platform::Bytes> getServiceCredentials(const std::string& token) {
    return {post("/account/dedicated-ip-token/get-service-credentials", {{"token", token}})};
}
Operation<KRAPIDedicatedIpPublicKey> sendPublicKey(const std::string& pubKey, bool manual, const std::string& token) {
    return {post("/account/dedicated-ip-token/public-key", {{"pubKey", pubKey}, {"manual", manual}, {"token", token}})};
}
Operation<KRAPIDedicatedIpPublicKey> validatePublicKey(const std::string& pubKey, bool manual,
                                                       const std::string& token) {
    // Starts from the sending operation so that both carry the same body; only the path differs,
    // ending in "/public-key/validate". The change is made to a copy.
    auto operation = sendPublicKey(pubKey, manual, token);
    operation.path += "/validate";
    return operation;
}
Operation<platform::Bytes> byToken(const std::string& token) {
    return {post("/server/dedicated-ip-token/by-token", {{"token", token}})};
}
Operation<platform::Bytes> extend(const std::string& token) {
    return {post("/server/dedicated-ip-token/extend", {{"token", token}})};
}
Operation<platform::Bytes> dedicatedIpState() {
    // GET has to be named here, while `byUser` below keeps the default POST and sends no body.
    return {{.path = "/account/dedicated-ip-state/by-user", .authorizationType = regular, .method = "GET"}};
}
Operation<platform::Bytes> byUser() {
    return {{.path = "/server/dedicated-ip-token/by-user", .authorizationType = regular}};
}

} // namespace kestovane::Endpoint::DedicatedIPToken
