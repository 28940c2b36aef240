#pragma once

#include "platform/http/Url.h"

namespace kestovane {

/// A URL that another program sent, decoded: what it asks for is in the names. Letter case is as it was written, and
/// nothing is resolved: ".." is a name like any other.
struct UrlParts {
    std::string scheme;
    std::string host; // without port
    std::string path;
    std::vector<std::string> pathComponents; // "/" comes first when the path begins with it; empty ones are left out
    std::vector<platform::http::QueryItem> queryItems;

    /// Nothing for what is no URL or no UTF-8.
    static std::optional<UrlParts> parse(std::string_view url);
};

/// The first entry with that name; null when there is none.
const platform::http::QueryItem* firstNamed(std::string_view name, const std::vector<platform::http::QueryItem>&);

} // namespace kestovane
