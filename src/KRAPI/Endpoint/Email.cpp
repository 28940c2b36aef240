/*
 * Builds the request that has the API send the user an e-mail chosen by its slug.
 */
#include "KRAPI/Endpoint/Email.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint {

Operation<> Email::send(SendSlug slug, std::optional<AvailableLanguage> language) {
    coding::Json body{{"slug", coding::rawValue(slug)}};
    // Without a language the field is left out rather than sent as null.
    if (language) body["language"] = getLanguageIdentifier(*language);
    return {{.path = "/email/send", .authorizationType = KRAPIAuthorizationTokenType::regular, .body = jsonData(body)}};
}

} // namespace kestovane::Endpoint
