/*
 * Turns the marker headers of a request into an `Authorization` header. The first adapter looks
 * for a marker, gets a token of that type from the source, checks its form and sets the header; a
 * request without a marker passes unchanged. The second removes the markers and must run after the
 * first.
 */
#include "KRAPI/UserTokenRequestAdapter.h"

#include "coding/Json.h"
#include "coding/Text.h"

namespace kestovane {

namespace {

/// Three parts in Base64 without padding: two JSON objects and a signature, which is the server's to check.
bool isJwt(std::string_view token) {
    // Without a dot `first` is npos and `first + 1` wraps to 0, so the second search fails as well
    // and the token is refused before anything is cut out.
    const std::size_t first = token.find('.'), second = token.find('.', first + 1);
    if (second == token.npos || token.find('.', second + 1) != token.npos) return false;
    auto bytes = [](std::string_view part) {
        // Fills up to a multiple of four: 6 characters get two "=", 8 get none, thanks to the
        // outer remainder.
        return coding::fromBase64Url(std::string(part) + std::string((4 - part.size() % 4) % 4, '='));
    };
    for (std::string_view part : {token.substr(0, first), token.substr(first + 1, second - first - 1)}) {
        const auto decoded = bytes(part);
        const auto json = decoded ? coding::parse(platform::textOf(*decoded)) : platform::fail("no Base64");
        if (!json || !json->is_object()) return false;
    }
    return bytes(token.substr(second + 1)).has_value();
}

} // namespace

http::Adapter userTokenRequestAdapter(TokenSource source) {
    return [source = std::move(source)](http::Request& request) -> platform::Result<> {
        // The order matters: if a request has both markers, the regular token wins, as the loop
        // stops at the first match.
        const std::pair<CustomHTTPHeaders, KRAPIAuthorizationTokenType> markers[] = {
            {CustomHTTPHeaders::requiresRegularAuthorization, KRAPIAuthorizationTokenType::regular},
            {CustomHTTPHeaders::requiresRefreshTokenAuthorization, KRAPIAuthorizationTokenType::refresh}};
        for (const auto& [marker, type] : markers) {
            if (!request.headers.contains(coding::rawValue(marker))) continue;
            const auto token = source(type, request.context);
            if (!token) return platform::fail(token.error());
            if (!isJwt(*token)) return platform::fail("the token is no JWT");
            request.headers.set("Authorization", "Bearer " + *token);
            break;
        }
        return {};
    };
}

http::Adapter customHTTPHeadersCleaner() {
    return [](http::Request& request) -> platform::Result<> {
        // Goes through the whole enumeration, so a newly added marker is removed without a change
        // here.
        for (CustomHTTPHeaders marker : coding::allCases<CustomHTTPHeaders>())
            request.headers.remove(coding::rawValue(marker));
        return {};
    };
}

} // namespace kestovane
