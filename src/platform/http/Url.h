#pragma once
// A URL in its parts, as requests need it.

#include "platform/Error.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform::http {

/// The parts stay in their encoded form, so that `text()` gives back what was parsed.
struct Url {
    std::string scheme; // lower case; "" in a relative reference
    std::string userInfo;
    std::string host; // with its port, when it has one: "example.com:443", "[::1]"
    std::string path;
    std::string query; // without the "?"
    std::string fragment;

    /// Refuses control characters and blanks, incomplete percent-encoding and a port that is no number.
    static Result<Url> parse(std::string_view text);

    std::string text() const;
    /// The host without port and brackets.
    std::string hostname() const;
    /// "" when the URL names none.
    std::string port() const;
    /// What stands in the request line and in ":path": the path, "/" when it is empty, and the query.
    std::string requestUri() const;

    /// Merges `values` into the query, each replacing earlier values of its key. The whole query comes out in
    /// form encoding, with sorted keys.
    void setQueryValues(const std::map<std::string, std::string>& values);

    friend bool operator==(const Url&, const Url&) = default;
};

/// One entry of a query. "a" has no value, "a=" an empty one.
struct QueryItem {
    std::string name;
    std::optional<std::string> value = {};
    friend bool operator==(const QueryItem&, const QueryItem&) = default;
};
/// The entries in their order, decoded; a "+" is one. Nothing when the percent-encoding is malformed.
Result<std::vector<QueryItem>> queryItems(std::string_view query);
/// Gives back the same entries when it is read.
std::string queryText(const std::vector<QueryItem>&);

/// Percent-encodes one path segment: everything but the characters that a segment may hold as they are.
std::string escapePathSegment(std::string_view segment);

/// Undoes percent-encoding (and "+" for a blank, in queries); nothing when it is malformed.
Result<std::string> unescape(std::string_view text, bool inQuery = false);

} // namespace platform::http
