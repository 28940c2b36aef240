/*
 * Stores header fields as a list in order of addition and finds them in any letter case. Names are
 * put into canonical form when added, and lookups do the same to their key, so plain string
 * comparison is enough. The character tests decide what counts as a name or a value, and the first
 * of them also decides which names get a canonical form.
 */
#include "platform/http/Headers.h"

#include <algorithm>

namespace platform::http {

namespace {

// The ranges are spelled out for ASCII, so the locale has no influence and bytes above 0x7f never
// match.
bool isLetterOrDigit(char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

} // namespace

bool isToken(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) {
        return isLetterOrDigit(c) || std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

bool isFieldValue(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) {
        // Where `char` is signed, bytes from 0x80 up are negative and would fail the test against
        // 0x20; the cast lets UTF-8 text through. CR, LF and NUL are refused, and an empty text
        // passes.
        auto byte = static_cast<unsigned char>(c);
        return (byte >= 0x20 && byte != 0x7f) || byte == '\t';
    });
}

std::string canonicalName(std::string_view name) {
    std::string canonical(name);
    // A name with a space, say, is kept letter for letter, so it is found only in exactly the same
    // case.
    if (!isToken(name)) return canonical;
    bool first = true;
    for (char& c : canonical) {
        c = first ? upper(c) : lower(c);
        // A hyphen makes the next character a capital: "x-REQUEST-id" becomes "X-Request-Id", and
        // "ETag" becomes "Etag".
        first = c == '-';
    }
    return canonical;
}

std::string lowerCaseName(std::string_view name) {
    std::string lowered(name);
    std::transform(lowered.begin(), lowered.end(), lowered.begin(), lower);
    return lowered;
}

void Headers::add(std::string_view name, std::string value) {
    fields_.push_back({canonicalName(name), std::move(value)});
}

void Headers::set(std::string_view name, std::string value) {
    // The new field goes to the end of the list, not to the place of the old one. `name` must not
    // view a name stored here, because the removal comes before its last use.
    remove(name);
    add(name, std::move(value));
}

void Headers::remove(std::string_view name) {
    // The key is an owned copy made before anything is erased.
    std::erase_if(fields_, [key = canonicalName(name)](const Field& field) { return field.name == key; });
}

bool Headers::contains(std::string_view name) const {
    std::string key = canonicalName(name);
    return std::any_of(fields_.begin(), fields_.end(), [&](const Field& field) { return field.name == key; });
}

std::string Headers::get(std::string_view name) const {
    std::string key = canonicalName(name);
    auto found = std::find_if(fields_.begin(), fields_.end(), [&](const Field& field) { return field.name == key; });
    // A field with an empty value gives the same result as a missing one; `contains` tells them
    // apart.
    return found == fields_.end() ? "" : found->value;
}

std::vector<std::string> Headers::values(std::string_view name) const {
    std::vector<std::string> found;
    std::string key = canonicalName(name);
    for (const Field& field : fields_)
        if (field.name == key) found.push_back(field.value);
    return found;
}

std::string_view reasonPhrase(int status) {
    static constexpr std::pair<int, std::string_view> phrases[] = {
        {100, "Continue"},
        {101, "Switching Protocols"},
        {102, "Processing"},
        {103, "Early Hints"},
        {200, "OK"},
        {201, "Created"},
        {202, "Accepted"},
        {203, "Non-Authoritative Information"},
        {204, "No Content"},
        {205, "Reset Content"},
        {206, "Partial Content"},
        {207, "Multi-Status"},
        {208, "Already Reported"},
        {226, "IM Used"},
        {300, "Multiple Choices"},
        {301, "Moved Permanently"},
        {302, "Found"},
        {303, "See Other"},
        {304, "Not Modified"},
        {305, "Use Proxy"},
        {307, "Temporary Redirect"},
        {308, "Permanent Redirect"},
        {400, "Bad Request"},
        {401, "Unauthorized"},
        {402, "Payment Required"},
        {403, "Forbidden"},
        {404, "Not Found"},
        {405, "Method Not Allowed"},
        {406, "Not Acceptable"},
        {407, "Proxy Authentication Required"},
        {408, "Request Timeout"},
        {409, "Conflict"},
        {410, "Gone"},
        {411, "Length Required"},
        {412, "Precondition Failed"},
        {413, "Request Entity Too Large"},
        {414, "Request URI Too Long"},
        {415, "Unsupported Media Type"},
        {416, "Requested Range Not Satisfiable"},
        {417, "Expectation Failed"},
        {418, "I'm a teapot"},
        {421, "Misdirected Request"},
        {422, "Unprocessable Entity"},
        {423, "Locked"},
        {424, "Failed Dependency"},
        {425, "Too Early"},
        {426, "Upgrade Required"},
        {428, "Precondition Required"},
        {429, "Too Many Requests"},
        {431, "Request Header Fields Too Large"},
        {451, "Unavailable For Legal Reasons"},
        {500, "Internal Server Error"},
        {501, "Not Implemented"},
        {502, "Bad Gateway"},
        {503, "Service Unavailable"},
        {504, "Gateway Timeout"},
        {505, "HTTP Version Not Supported"},
        {506, "Variant Also Negotiates"},
        {507, "Insufficient Storage"},
        {508, "Loop Detected"},
        {510, "Not Extended"},
        {511, "Network Authentication Required"},
    };
    // Only an exact number matches, so 299 does not fall back to the phrase of 200. The returned
    // view points to a literal and stays valid.
    for (const auto& [code, phrase] : phrases)
        if (code == status) return phrase;
    return "";
}

} // namespace platform::http
