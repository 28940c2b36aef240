#pragma once
// Any value as text for a log line.

#include "coding/Enum.h"
#include "coding/Text.h"
#include "platform/Error.h"

#include <concepts>
#include <optional>
#include <string>

namespace kestovane {

template <class T>
concept HasDescription = requires(const T& value) {
    { value.description() } -> std::convertible_to<std::string>;
};
template <class T>
concept HasDebugDescription = requires(const T& value) {
    { value.debugDescription() } -> std::convertible_to<std::string>;
};
template <class T>
concept Describable = std::convertible_to<const T&, std::string_view> || HasDescription<T> || HasDebugDescription<T> ||
                      std::same_as<T, platform::Error> || std::is_arithmetic_v<T> || coding::ListedEnum<T>;

/// A text stays as it is. Other values give their description() or, without one, their debugDescription().
template <Describable T>
std::string describe(const T& value) {
    if constexpr (std::convertible_to<const T&, std::string_view>)
        return std::string(std::string_view(value));
    else if constexpr (HasDescription<T>)
        return value.description();
    else if constexpr (HasDebugDescription<T>)
        return value.debugDescription();
    else if constexpr (std::same_as<T, platform::Error>)
        return value.text();
    else if constexpr (std::same_as<T, bool>)
        return value ? "true" : "false";
    else if constexpr (std::floating_point<T>)
        return coding::shortest(value);
    else if constexpr (std::is_arithmetic_v<T>)
        return std::to_string(value);
    else
        return std::string(coding::caseName(value));
}

/// What a log line may show beside its message: a value of any describable type, or an error. An absent one
/// shows nothing.
class LogValue {
public:
    LogValue() = default;
    LogValue(std::nullopt_t) {}
    LogValue(const platform::Error& error) : error_(error) {}
    template <Describable T>
    LogValue(const T& value) : text_(describe(value)) {}
    template <class T>
    LogValue(const std::optional<T>& value) {
        if (value) *this = LogValue(*value);
    }

    LogValue&& with(std::optional<platform::Error> error) && {
        if (error && error_) text_ = error_->text(); // the value is an error, too
        if (error) error_ = std::move(error);
        return std::move(*this);
    }

    /// The same without control characters.
    LogValue printable() const {
        LogValue shown;
        if (text_) shown.text_ = coding::printable(*text_);
        if (error_) shown.error_.emplace(error_->domain(), error_->code(), coding::printable(error_->text()));
        return shown;
    }

    const std::optional<std::string>& text() const { return text_; }
    const std::optional<platform::Error>& error() const { return error_; }

private:
    std::optional<std::string> text_;
    std::optional<platform::Error> error_;
};

} // namespace kestovane
