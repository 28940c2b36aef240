#include "platform/http/Url.h"

#include "platform/Number.h"

#include <algorithm>

namespace platform::http {

namespace {

bool isLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isUnreserved(char c) { return isLetter(c) || isDigit(c) || std::string_view("-._~").contains(c); }

std::string escape(std::string_view text, bool (*keeps)(char)) {
    std::string escaped;
    for (char c : text) {
        if (keeps(c)) {
            escaped += c;
            continue;
        }
        constexpr std::string_view digits = "0123456789ABCDEF";
        auto byte = static_cast<unsigned char>(c);
        escaped += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return escaped;
}

std::string escapeForm(std::string_view text) {
    std::string escaped = escape(text, [](char c) { return isUnreserved(c) || c == ' '; });
    std::replace(escaped.begin(), escaped.end(), ' ', '+');
    return escaped;
}

/// Cuts `text` at the first `mark` and returns what stood behind it.
std::string_view cutTail(std::string_view& text, char mark) {
    std::size_t place = text.find(mark);
    if (place == text.npos) return {};
    std::string_view tail = text.substr(place + 1);
    text = text.substr(0, place);
    return tail;
}

/// Where the port's colon stands in a host; npos when the host has no port.
std::size_t portColon(std::string_view host) {
    std::size_t colon = host.rfind(':');
    std::size_t bracket = host.rfind(']');
    return colon != host.npos && bracket != host.npos && colon < bracket ? host.npos : colon;
}

bool isScheme(std::string_view text) {
    return !text.empty() && isLetter(text[0]) && std::all_of(text.begin(), text.end(), [](char c) {
        return isLetter(c) || isDigit(c) || std::string_view("+-.").contains(c);
    });
}

} // namespace

Result<std::string> unescape(std::string_view text, bool inQuery) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '+' && inQuery) {
            plain += ' ';
        } else if (text[i] != '%') {
            plain += text[i];
        } else {
            const std::string_view digits = text.substr(i + 1, 2);
            const auto byte = numberIn<unsigned char>(digits, 16);
            if (digits.size() != 2 || !byte)
                return fail("invalid URL escape \"" + std::string(text.substr(i, 3)) + "\"");
            plain += static_cast<char>(*byte);
            i += 2;
        }
    }
    return plain;
}

Result<std::vector<QueryItem>> queryItems(std::string_view query) {
    std::vector<QueryItem> items;
    items.reserve(static_cast<std::size_t>(std::ranges::count(query, '&')) + 1);
    for (std::string_view rest = query; !rest.empty();) {
        std::string_view name = rest;
        rest = cutTail(name, '&');
        const bool hasValue = name.contains('=');
        const std::string_view value = cutTail(name, '=');
        auto plainName = unescape(name), plainValue = unescape(value);
        if (!plainName) return fail(plainName.error());
        if (!plainValue) return fail(plainValue.error());
        items.push_back({std::move(*plainName), hasValue ? std::optional(std::move(*plainValue)) : std::nullopt});
    }
    return items;
}

std::string queryText(const std::vector<QueryItem>& items) {
    std::string text;
    for (const auto& [name, value] : items) {
        if (&name != &items.front().name) text += '&';
        text += escape(name, isUnreserved);
        if (value) text += "=" + escape(*value, isUnreserved);
    }
    return text;
}

std::string escapePathSegment(std::string_view segment) {
    return escape(segment, [](char c) { return isUnreserved(c) || std::string_view("!$&'()*+,;=:@").contains(c); });
}

Result<Url> Url::parse(std::string_view text) {
    if (std::any_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 0x7f; }))
        return fail("invalid character in URL");
    Url url;
    url.fragment = cutTail(text, '#');
    url.query = cutTail(text, '?');
    std::size_t colon = text.find(':');
    if (colon != text.npos && isScheme(text.substr(0, colon))) {
        url.scheme = text.substr(0, colon);
        for (char& c : url.scheme)
            if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
        text.remove_prefix(colon + 1);
    }
    if (text.starts_with("//")) {
        text.remove_prefix(2);
        std::string_view authority = text.substr(0, text.find('/'));
        text.remove_prefix(authority.size());
        if (std::size_t at = authority.rfind('@'); at != authority.npos) {
            url.userInfo = authority.substr(0, at);
            authority.remove_prefix(at + 1);
        }
        url.host = authority;
        std::string port = url.port();
        if (!std::all_of(port.begin(), port.end(), isDigit)) return fail("invalid port \"" + port + "\" after host");
    }
    url.path = text;
    if (auto plain = unescape(url.path); !plain) return fail(plain.error());
    return url;
}

std::string Url::text() const {
    std::string text;
    if (!scheme.empty()) text += scheme + ":";
    if (!host.empty() || !userInfo.empty()) text += "//" + (userInfo.empty() ? "" : userInfo + "@") + host;
    text += path;
    if (!query.empty()) text += "?" + query;
    if (!fragment.empty()) text += "#" + fragment;
    return text;
}

std::string Url::hostname() const {
    std::string name = host.substr(0, portColon(host));
    return name.starts_with('[') && name.ends_with(']') ? name.substr(1, name.size() - 2) : name;
}

std::string Url::port() const {
    std::size_t colon = portColon(host);
    return colon == host.npos ? "" : host.substr(colon + 1);
}

std::string Url::requestUri() const { return (path.empty() ? "/" : path) + (query.empty() ? "" : "?" + query); }

void Url::setQueryValues(const std::map<std::string, std::string>& values) {
    std::vector<std::pair<std::string, std::string>> entries;
    for (std::string_view rest = query; !rest.empty();) {
        std::string_view name = rest;
        rest = cutTail(name, '&');
        std::string_view value = cutTail(name, '=');
        auto plainName = unescape(name, true), plainValue = unescape(value, true);
        if (plainName && plainValue && !name.empty() && !values.contains(*plainName))
            entries.emplace_back(*plainName, *plainValue);
    }
    entries.insert(entries.end(), values.begin(), values.end());
    std::stable_sort(entries.begin(), entries.end(), [](auto& a, auto& b) { return a.first < b.first; });
    query.clear();
    for (const auto& [name, value] : entries) {
        if (!query.empty()) query += '&';
        query += escapeForm(name) + "=" + escapeForm(value);
    }
}

} // namespace platform::http
