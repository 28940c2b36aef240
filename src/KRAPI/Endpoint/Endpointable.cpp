/*
 * Turns an operation into a relative URL, a request or a line for logs. `asURLRequest` builds on
 * `asURL` and passes on its error; host and token are still open in its result.
 */
#include "KRAPI/Endpoint/Endpointable.h"

namespace kestovane {

platform::Result<http::Url> Endpointable::asURL() const {
    // The enum counts from 0, so v2 has the value 1 and gives "/v2".
    std::string text = "/v" + std::to_string(static_cast<int>(apiVersion) + 1) + path;
    if (text.ends_with('/')) text.pop_back();
    auto url = http::Url::parse(text);
    if (!url) return url;
    // The path may already have a query: "/a?x=1" with the item y=2 ends in "x=1&y=2".
    if (!queryItems.empty()) url->query += (url->query.empty() ? "" : "&") + http::queryText(queryItems);
    return url;
}

platform::Result<http::Request> Endpointable::asURLRequest() const {
    auto url = asURL();
    if (!url) return platform::fail(url.error());
    http::Request request{
        .method = method, .url = std::move(*url), .headers = headers, .body = body, .cachePolicy = cachePolicy};
    // A content type set by the operation takes precedence over the JSON default.
    if (body && !headers.contains("Content-Type"))
        request.headers.add("Content-Type", "application/json;charset=utf-8");
    if (authorizationType) {
        const std::string_view marker = coding::rawValue(*authorizationType == KRAPIAuthorizationTokenType::regular
                                                             ? CustomHTTPHeaders::requiresRegularAuthorization
                                                             : CustomHTTPHeaders::requiresRefreshTokenAuthorization);
        request.headers.add(marker, std::string(marker));
    }
    return request;
}

std::string Endpointable::description() const {
    std::string shown = path.substr(0, path.find('?'));
    // The last occurrence is replaced, as the secret might also match an earlier segment. It must
    // occur before the '?', otherwise `replace` throws std::out_of_range.
    if (!secret.empty()) shown.replace(shown.rfind(secret), secret.size(), "[REDACTED]");
    return method + " /v" + std::to_string(static_cast<int>(apiVersion) + 1) + shown;
}

} // namespace kestovane
