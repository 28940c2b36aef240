/*
 * Splits a URL into decoded parts and finds query entries by name. The text has to pass as a whole
 * before a part is taken from it.
 */
#include "KRModels/app/UrlParts.h"

#include "coding/Text.h"

#include <algorithm>

namespace kestovane {

namespace http = platform::http;

std::optional<UrlParts> UrlParts::parse(std::string_view text) {
    const auto url = http::Url::parse(text);
    const auto plain = http::unescape(text);
    if (!url || !plain || !coding::isUtf8(platform::bytesOf(*plain))) return std::nullopt;

    // The scheme is cut from the given text and not taken from the parsed URL, so that its letters
    // keep their case.
    UrlParts parts{.scheme = std::string(text.substr(0, url->scheme.size())),
                   .host = *http::unescape(url->hostname()),
                   .path = *http::unescape(url->path),
                   .queryItems = *http::queryItems(url->query)};
    if (url->path.starts_with('/')) parts.pathComponents.push_back("/");
    // Splitting comes before unescaping, so an escaped slash stays inside its name: "/a%2Fb//c"
    // gives "/", "a/b" and "c".
    for (std::string_view rest = url->path; !rest.empty();) {
        const std::size_t end = std::min(rest.find('/'), rest.size());
        if (end > 0) parts.pathComponents.push_back(*http::unescape(rest.substr(0, end)));
        // After the last name there is no slash to skip, and remove_prefix must not be asked for
        // more than is left.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return parts;
}

// The result points into the vector and is good only as long as its elements stay where they are.
const http::QueryItem* firstNamed(std::string_view name, const std::vector<http::QueryItem>& items) {
    const auto found = std::ranges::find(items, name, &http::QueryItem::name);
    return found == items.end() ? nullptr : &*found;
}

} // namespace kestovane
