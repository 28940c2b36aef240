/*
 * Builds the requests for the user's account: signing up, reading and changing it, its services
 * and its public keys. Related requests are derived from one another by extending the path of a
 * finished Operation, so token, method and body carry over. Building an Operation sends nothing,
 * which is what makes this possible.
 */
#include "KRAPI/Endpoint/UserAccount.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint {

using enum KRAPIAuthorizationTokenType;
using enum CachePolicy;

namespace UserAccount {

// A fixed mark stands in for the password, so printed credentials don't reveal it; the e-mail is
// shown in full. The request body is made from the record itself, not from this text.
std::string Credentials::description() const {
    return "Credentials(email: \"" + email + "\", password: \"[REDACTED]\"";
}

Operation<KRAPIUser> getInfo(CachePolicy cachePolicy) {
    return {{.path = "/account/users/me", .authorizationType = regular, .method = "GET", .cachePolicy = cachePolicy}};
}
// Signs up without tracking data; otherwise the same request as createWithId().
Operation<> create(const Credentials& with) { return createWithId(with, {}); }
Operation<> createWithId(const Credentials& with, const std::optional<TrackingData>& trackingData) {
    return {{.path = "/account/users",
             .headers = Header::headerDictionary({Header::kq_lj(), Header::kq_af(trackingData)}),
             .cachePolicy = reloadIgnoringLocalAndRemoteCacheData,
             .body = jsonData(with)}};
}
Operation<KRAPIUser> updateNewsletterSubscription(KRUser::NewsletterSubscriptionType type) {
    return {{.path = "/account/users/promotion",
             .authorizationType = regular,
             .body = jsonData(coding::Json{{"allowPromotion", type.rawValue}})}};
}
// Shares its path with createWithId() and differs by PUT and the token. The new password goes
// under "password"; whether it equals the confirmation isn't checked here.
Operation<> changePassword(const std::string& old, const std::string& new_, const std::string& confirm) {
    return {{.path = "/account/users",
             .authorizationType = regular,
             .method = "PUT",
             .cachePolicy = reloadIgnoringLocalAndRemoteCacheData,
             .body = jsonData(coding::Json{{"password", new_}, {"confirmPassword", confirm}, {"oldPassword", old}})}};
}

Operation<platform::Bytes> Services::getServices(const platform::Uuid& user) {
    return {{.path = "/account/users/" + user.text() + "/services", .authorizationType = regular, .method = "GET"}};
}
Operation<platform::Bytes> Services::getServiceCredentials(const platform::Uuid& user) {
    auto operation = getServices(user);
    // Gives "/account/users/<id>/services/credentials", still a GET with the regular token.
    operation.path += "/credentials";
    return operation;
}

Operation<KRAPIPublicKey> PublicKeys::submit(const std::string& key) {
    return {{.path = "/account/users/public-keys",
             .authorizationType = regular,
             .body = jsonData(coding::Json{{"pubKey", key}})}};
}
// Calls submit() only for its description; the key is not submitted. Any change to the body or
// options there applies here too.
Operation<KRAPIPublicKey> PublicKeys::validate(const std::string& key) {
    auto operation = submit(key);
    operation.path += "/validate";
    return operation;
}

} // namespace UserAccount

Operation<std::vector<KRAPITechnologyEligibility>> AccountTechnology::eligibility() {
    return {{.path = "/account/technology/eligibility", .authorizationType = regular, .method = "GET"}};
}

} // namespace kestovane::Endpoint
