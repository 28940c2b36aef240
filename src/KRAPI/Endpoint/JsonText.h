#pragma once
// JSON as the API is sent it, in bodies and in headers.

#include "coding/Json.h"

namespace kestovane {

/// On one line, without characters beyond ASCII, and with "/" as "\/".
std::string jsonText(const coding::Json&);

/// What turns itself into the body of a request: a record, or a JSON object.
template <class T>
concept AnyEncodable = coding::Record<T> || std::same_as<T, coding::Json>;

template <AnyEncodable T>
platform::Bytes jsonData(const T& value) {
    const std::string text = jsonText(coding::encode(value));
    return {text.begin(), text.end()};
}

/// The members of a record; an error for what is no object in JSON.
template <class T>
platform::Result<coding::Json> asDictionary(const T& value) {
    coding::Json json = coding::encode(value);
    if (!json.is_object()) return platform::fail("no JSON object");
    return json;
}
inline std::string prettyPrint(const coding::Json& dictionary) {
    return coding::textOf(dictionary, coding::Style::pretty);
}

} // namespace kestovane
