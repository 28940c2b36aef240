/*
 * Turns stored preference values into plain C++ values and JSON into storable bytes. The loaders
 * try the kinds a value may stand as, one after another, and return nothing when none fits,
 * leaving the fallback to the caller. On the way out, jsonData checks the whole JSON tree before
 * making its text. Failures are logged with the type's name but without the value.
 */
#include "KRModels/Settings/StoredForm.h"

#include "KRModels/Settings/CoreLogger.h"
#include "coding/Text.h"
#include "platform/Number.h"
#include "platform/TypeName.h"

#include <algorithm>
#include <cmath>

namespace kestovane {

namespace {

bool isText(const std::string& text) { return coding::isUtf8(platform::bytesOf(text)); }

// Descends through arrays and objects and stops at the first part that can't be written. JSON has
// no NaN or infinity, and its text must be valid UTF-8, keys included.
bool isWritable(const coding::Json& json) {
    if (json.is_discarded()) return false;
    if (json.is_number_float()) return std::isfinite(json.get<double>());
    if (json.is_string()) return isText(json.get_ref<const std::string&>());
    if (!json.is_structured()) return true;
    // For an array, items() gives the index as the key, such as "0", which passes the text check.
    for (const auto& [key, value] : json.items())
        if (!isText(key) || !isWritable(value)) return false;
    return true;
}

} // namespace

std::optional<bool> StoredForm<bool>::load(const platform::Property& stored) {
    // A number other than zero is true, so 2 gives true. The text "2" gives nothing, since texts
    // must match one of the words below.
    if (auto number = stored.number<double>()) return *number != 0;
    const auto* text = stored.as<std::string>();
    if (!text) return std::nullopt;
    std::string word = *text;
    // The unsigned char matters: std::tolower is undefined for negative values, which bytes above
    // 127 could become as plain char.
    std::ranges::transform(word, word.begin(), [](unsigned char c) { return std::tolower(c); });
    for (const char* yes : {"true", "t", "yes", "y", "1"})
        if (word == yes) return true;
    for (const char* no : {"false", "f", "no", "n", "0"})
        if (word == no) return false;
    return std::nullopt;
}

std::optional<std::int64_t> StoredForm<std::int64_t>::load(const platform::Property& stored) {
    if (const auto* text = stored.as<std::string>()) return platform::signedNumberIn<std::int64_t>(*text);
    // The cast drops the fraction, so 2.9 becomes 2 and -2.9 becomes -2. It is undefined outside
    // the range of the integer, hence the bound of 2 to the 63rd; NaN fails the comparison too.
    if (const auto* real = stored.as<double>(); real && std::abs(*real) < 0x1p63)
        return static_cast<std::int64_t>(*real);
    return stored.number<std::int64_t>();
}

std::optional<double> StoredForm<double>::load(const platform::Property& stored) {
    if (const auto* text = stored.as<std::string>()) return platform::signedNumberIn<double>(*text);
    return stored.number<double>();
}

std::optional<std::string> StoredForm<std::string>::load(const platform::Property& stored) {
    if (const auto* text = stored.as<std::string>()) return *text;
    // Whole forms come first, so that 5 reads as "5". The unsigned attempt serves numbers past the
    // signed limit, such as 9223372036854775808.
    if (auto whole = stored.number<std::int64_t>()) return std::to_string(*whole);
    if (auto whole = stored.number<std::uint64_t>()) return std::to_string(*whole);
    if (auto real = stored.number<double>()) return coding::textOf(coding::Json(*real));
    return std::nullopt;
}

std::string StoredType::name() const {
    // The library's own name for std::string is a long template instantiation, so it is replaced
    // by hand.
    const std::string element = type == typeid(std::string) ? "String" : platform::shortTypeName(type);
    return isSet ? "Set<" + element + ">" : element;
}

std::optional<platform::Property> jsonData(const coding::Json& json, StoredType type) {
    if (!isWritable(json)) {
        coreLogger().error("Failure encoding encodable of type " + type.name() + ": it has no form in JSON");
        return std::nullopt;
    }
    const std::string text = coding::textOf(json);
    // Bytes rather than text, because the JSON loaders look for platform::Bytes and would ignore a
    // string.
    return platform::Bytes(text.begin(), text.end());
}

void logDecodingFailure(StoredType type, const platform::Error& error) {
    coreLogger().error("Failure decoding data of type " + type.name() + ": " + error.text());
}

} // namespace kestovane
