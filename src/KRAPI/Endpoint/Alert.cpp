/*
 * Builds the requests for the alert e-mails and for the watched identity data, all with the
 * regular token. Caller's text is escaped when it goes into the path, or put into a JSON body.
 */
#include "KRAPI/Endpoint/Alert.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint {

using enum KRAPIAuthorizationTokenType;

namespace Alert::Email {

Operation<> postResendEmailConfirmation(const std::string& emailId, EmailConfirmationType type) {
    // The raw value is appended directly, so any separator before it must be part of it.
    return {{.path = "/identity/email/" + http::escapePathSegment(emailId) + "/resend-confirmation" +
                     std::string(coding::rawValue(type)),
             .authorizationType = regular}};
}
Operation<> registerEmail(const std::string& email) {
    return {
        {.path = "/identity/email", .authorizationType = regular, .body = jsonData(coding::Json{{"email", email}})}};
}
Operation<> confirmVerificationCode(const std::string& code) {
    // `secret` has to be the escaped form, since `description()` searches the path for it: "a/b"
    // stands there as "a%2Fb".
    const std::string segment = http::escapePathSegment(code);
    return {{.path = "/identity/email/confirm/" + segment, .authorizationType = regular, .secret = segment}};
}
Operation<platform::Bytes> getAlertEmails() {
    // Same path as `registerEmail`; only the method tells reading from adding.
    return {{.path = "/identity/email", .authorizationType = regular, .method = "GET"}};
}

} // namespace Alert::Email

Operation<platform::Bytes> AlertFeatures::getAlertSsnData() {
    return {{.path = "/identity/ssn", .authorizationType = regular, .method = "GET"}};
}
Operation<platform::Bytes> AlertFeatures::getAlertCreditCardData() {
    return {{.path = "/identity/credit-card", .authorizationType = regular, .method = "GET"}};
}

} // namespace kestovane::Endpoint
