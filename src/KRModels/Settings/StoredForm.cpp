#include "KRModels/Settings/StoredForm.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "KRModels/Settings/CoreLogger.h"

#include <algorithm>

namespace kestovane {

std::optional<bool> StoredForm<bool>::load(const platform::Property& stored) {
    if (auto number = stored.number<double>()) return *number != 0;
    const auto* text = stored.as<std::string>();
    if (!text) return std::nullopt;
    std::string word = *text;
    std::ranges::transform(word, word.begin(), [](unsigned char c) { return std::tolower(c); });
    for (const char* yes : {"true", "t", "yes", "y", "1"})
        if (word == yes) return true;
    for (const char* no : {"false", "f", "no", "n", "0"})
        if (word == no) return false;
    return std::nullopt;
}

std::optional<std::int64_t> StoredForm<std::int64_t>::load(const platform::Property& stored) {
    if (const auto* text = stored.as<std::string>()) return parsedNumber<std::int64_t>(*text);
    if (const auto* real = stored.as<double>(); real && std::abs(*real) < 0x1p63)
        return static_cast<std::int64_t>(*real);
    return stored.number<std::int64_t>();
}

std::optional<double> StoredForm<double>::load(const platform::Property& stored) {
    if (const auto* text = stored.as<std::string>()) return parsedNumber<double>(*text);
    return stored.number<double>();
}

std::optional<std::string> StoredForm<std::string>::load(const platform::Property& stored) {
    if (const auto* text = stored.as<std::string>()) return *text;
    if (auto whole = stored.number<std::int64_t>()) return std::to_string(*whole);
    if (auto whole = stored.number<std::uint64_t>()) return std::to_string(*whole);
    if (auto real = stored.number<double>()) return coding::textOf(coding::Json(*real));
    return std::nullopt;
}

void logSetDecodingFailure(const std::string& elementName, const platform::Error& error) {
    coreLogger().error("Failure decoding data of type Set<" + elementName + ">: " + error.text());
}

} // namespace kestovane
