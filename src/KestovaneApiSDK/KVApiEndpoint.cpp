/*
 * Describes a call as plain data, method, path, parameters, headers, body and cache policy, and
 * turns that into an HTTP request in one place. The named calls encode their parameter structs to
 * JSON and mostly build on the general ones. `asURLRequest` then repairs the path and decides by
 * the method where the parameters go: into a JSON body for POST and PUT, into the query for the
 * others.
 */
#include "KestovaneApiSDK/KVApiEndpoint.h"

#include <algorithm>

namespace kestovane {

namespace http = platform::http;

namespace {

// For the sign-in calls, whose answers hold for one attempt and must not come from a cache.
constexpr auto fresh = http::CachePolicy::reloadIgnoringLocalAndRemoteCacheData;

/// Lists repeat their key, and objects name theirs, in brackets.
void addItems(const std::string& key, const coding::Json& value, std::vector<http::QueryItem>& items) {
    // {"a": {"b": [1, true]}} becomes a[b][] = 1 and a[b][] = 1, as booleans are written as
    // digits. Strings go in without their JSON quotes, and an empty list or object adds no item at
    // all.
    if (value.is_object())
        for (const auto& [name, element] : value.items()) addItems(key + "[" + name + "]", element, items);
    else if (value.is_array())
        for (const coding::Json& element : value) addItems(key + "[]", element, items);
    else if (value.is_boolean())
        items.push_back({key, value.get<bool>() ? "1" : "0"});
    else if (value.is_string())
        items.push_back({key, value.get<std::string>()});
    else
        items.push_back({key, coding::textOf(value)});
}

// Needs an object, which `asURLRequest` checks beforehand. The outermost keys are sorted, so the
// order in which parameters were put in doesn't change the URL.
std::string queryOf(const coding::Json& parameters) {
    std::vector<std::string> keys;
    for (const auto& entry : parameters.items()) keys.push_back(entry.key());
    std::ranges::sort(keys);
    std::vector<http::QueryItem> items;
    for (const std::string& key : keys) addItems(key, parameters[key], items);
    return http::queryText(items);
}

/// Callers write a path as it comes to mind: without the slash that keeps it apart from the host, or with characters
/// that a URL can't hold.
std::string soundPath(std::string_view text) {
    std::string path = "/";
    // All leading slashes shrink to one: "//a/b" gives "/a/b". For an empty text or one of slashes
    // only, nothing is found, `min` turns that into the size, and the path is "/".
    for (std::size_t i = std::min(text.find_first_not_of('/'), text.size()); i < text.size(); ++i) {
        // A percent sign stays only when it starts a valid escape, so "a%20b" isn't escaped twice
        // while "50% off" becomes "50%25%20off". Bytes outside printable ASCII are escaped one by
        // one. A question mark passes, so a path may bring its own query.
        const bool isPlain = text[i] > ' ' && text[i] <= '~' && (text[i] != '%' || http::unescape(text.substr(i, 3)));
        path += isPlain ? std::string(1, text[i]) : http::escapePathSegment(text.substr(i, 1));
    }
    return path;
}

} // namespace

// MARK: calls

KVApiEndpoint KVApiEndpoint::get(std::string path, Parameters parameters) {
    return {.method = "GET", .path = std::move(path), .parameters = std::move(parameters)};
}
KVApiEndpoint KVApiEndpoint::post(std::string path, Parameters parameters) {
    return {.method = "POST", .path = std::move(path), .parameters = std::move(parameters)};
}
KVApiEndpoint KVApiEndpoint::put(std::string path, Parameters parameters) {
    return {.method = "PUT", .path = std::move(path), .parameters = std::move(parameters)};
}
// Leaves `parameters` unset; if they were set, `asURLRequest` would put their JSON in place of
// `data`.
KVApiEndpoint KVApiEndpoint::putWithData(std::string path, platform::Bytes data, std::string contentType) {
    return {.method = "PUT",
            .path = std::move(path),
            .headers = {{"Content-Type", std::move(contentType)}},
            .data = std::move(data)};
}
// The underscore is there because `delete` is a keyword. The parameters end up in the query, not
// in a body.
KVApiEndpoint KVApiEndpoint::delete_(std::string path, Parameters parameters) {
    return {.method = "DELETE", .path = std::move(path), .parameters = std::move(parameters)};
}

KVApiEndpoint KVApiEndpoint::getServerClustersAll(const GetServerClustersAllParams& params) {
    return get("/v4/server/clusters/all", coding::encode(params));
}
KVApiEndpoint KVApiEndpoint::getExternalAuthenticationState(ExternalAuthenticationType type,
                                                            const GetExternalAuthenticationStateParams& params) {
    // The type's raw value is a segment of the path. `get` has no argument for the cache policy,
    // so it is set afterwards.
    auto endpoint = get("/v1/challenge/" + std::string(coding::rawValue(type)), coding::encode(params));
    endpoint.cachePolicy = fresh;
    return endpoint;
}
KVApiEndpoint KVApiEndpoint::getExternalAuthenticationTokens(ExternalAuthenticationType type,
                                                             const GetExternalAuthenticationTokensParams& params,
                                                             Headers headers) {
    return {.method = "GET",
            .path = "/v2/oauth/" + std::string(coding::rawValue(type)),
            .parameters = coding::encode(params),
            .headers = std::move(headers),
            .cachePolicy = fresh};
}
KVApiEndpoint KVApiEndpoint::getSkyvalineLocations(const GetSkyvalineLocationParams& params) {
    return get("/sorvendal/v1/best", coding::encode(params));
}
KVApiEndpoint KVApiEndpoint::postExternalAuthenticationSignup(const PostExternalAuthenticationSignupParams& params,
                                                              Headers headers) {
    // Built directly because `post` takes neither headers nor a cache policy. The parameters
    // travel in the body and so stay out of the URL.
    return {.method = "POST",
            .path = "/v2/oauth/signup",
            .parameters = coding::encode(params),
            .headers = std::move(headers),
            .cachePolicy = fresh};
}
KVApiEndpoint KVApiEndpoint::postVpnSessionStats(const KVVPNSessionStats& stats) {
    return post("/vpnstats", coding::encode(stats));
}

// MARK: the request

platform::Result<http::Request> KVApiEndpoint::asURLRequest() const {
    // A path that can't be parsed even after its repair ends here with the parser's error.
    auto url = http::Url::parse(soundPath(path));
    if (!url) return platform::fail(url.error());
    http::Request request{.method = method, .url = std::move(*url), .body = data, .cachePolicy = cachePolicy};
    for (const auto& [name, value] : headers) request.headers.set(name, value); // each name once
    // Calls without parameters are complete at this point, with `data` as their body if there is
    // any.
    if (!parameters) return request;
    // Query items and the JSON body both need names for their values, so a bare list or number is
    // refused.
    if (!parameters->is_object()) return platform::fail("the parameters are no object");
    if (method == "POST" || method == "PUT") {
        const std::string text = coding::textOf(*parameters);
        // Replaces whatever `data` held. An empty object is still sent, as "{}".
        request.body.emplace(text.begin(), text.end());
        // A content type among the endpoint's own headers wins over this default.
        if (!headers.contains("Content-Type")) request.headers.add("Content-Type", "application/json");
    } else if (!parameters->empty()) {
        // Appends to a query that came with the path: "/a?x=1" with {"b": true} gives x=1&b=1.
        // Empty parameters never get here, so no stray "&" is left at the end.
        request.url.query += (request.url.query.empty() ? "" : "&") + queryOf(*parameters);
    }
    return request;
}

} // namespace kestovane
