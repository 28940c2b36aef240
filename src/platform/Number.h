#pragma once

#include <charconv>
#include <optional>
#include <string_view>

namespace platform {

/// The whole text as a number; nothing when it is none or doesn't fit. `format` may name another base than 10.
template <class T>
std::optional<T> numberIn(std::string_view text, auto... format) {
    T value{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, format...);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

/// The same, but a plus sign may come first.
template <class T>
std::optional<T> signedNumberIn(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    return numberIn<T>(text);
}

} // namespace platform
