#include "KRModels/Settings/StoredForm.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "KRModels/Settings/CoreLogger.h"

#include <algorithm>
#include <cmath>
#include <cxxabi.h>
#include <memory>

namespace kestovane {

namespace {

bool isWritable(const coding::Json& json) {
    if (json.is_discarded()) return false;
    if (json.is_number_float()) return std::isfinite(json.get<double>());
    return !json.is_structured() || std::ranges::all_of(json, isWritable);
}

/// "Set<String>", "OnboardingCompletedTask": without namespaces, and as the product calls its types.
std::string shortName(const std::type_info& type) {
    const std::unique_ptr<char, decltype(&std::free)> whole(abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr),
                                                            &std::free);
    std::string name = whole ? whole.get() : type.name();
    const std::string text = "std::__cxx11::basic_string<char, std::char_traits<char>, std::allocator<char> >";
    for (std::size_t at; (at = name.find(text)) != name.npos;) name.replace(at, text.size(), "String");
    const bool isSet = name.starts_with("std::set<");
    name = name.substr(isSet ? std::string_view("std::set<").size() : 0);
    if (isSet) name = name.substr(0, name.find(','));
    if (const std::size_t scope = name.rfind("::"); scope != name.npos && name.find('<') == name.npos)
        name = name.substr(scope + 2);
    return isSet ? "Set<" + name + ">" : name;
}

} // namespace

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

std::optional<platform::Property> jsonData(const coding::Json& json, const std::type_info& type) {
    if (!isWritable(json)) {
        coreLogger().error("Failure encoding encodable of type " + shortName(type) + ": it has no form in JSON");
        return std::nullopt;
    }
    const std::string text = coding::textOf(json);
    return platform::Bytes(text.begin(), text.end());
}

void logSetDecodingFailure(const std::type_info& set, const platform::Error& error) {
    coreLogger().error("Failure decoding data of type " + shortName(set) + ": " + error.text());
}

} // namespace kestovane
