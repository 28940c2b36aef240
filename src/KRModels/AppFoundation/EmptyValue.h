#pragma once
// One notion of "empty" for texts, collections and numbers, where 0 and false are empty, and what follows from it for
// optional values.

#include <functional>
#include <optional>
#include <ranges>
#include <type_traits>

namespace kestovane::EmptyValue {

template <class T>
concept EmptyValueRepresentable = std::default_initializable<T> &&
                                  (std::is_arithmetic_v<T> || requires(const T& value) { std::ranges::empty(value); });

template <EmptyValueRepresentable T>
bool isEmpty(const T& value) {
    if constexpr (std::is_arithmetic_v<T>)
        return value == T();
    else
        return std::ranges::empty(value);
}
template <EmptyValueRepresentable T>
bool isEmpty(const std::optional<T>& value) {
    return !value || isEmpty(*value);
}

template <EmptyValueRepresentable T>
std::optional<T> nilIfEmpty(T value) {
    return isEmpty(value) ? std::nullopt : std::optional<T>(std::move(value));
}
template <EmptyValueRepresentable T>
T valueOrEmpty(std::optional<T> value) {
    return std::move(value).value_or(T());
}

/// What `transform` makes of the value, or an empty one of its kind.
template <class T, class Transform>
auto map(const std::optional<T>& value, Transform&& transform) {
    using Result = std::remove_cvref_t<std::invoke_result_t<Transform, const T&>>;
    return value ? std::invoke(transform, *value) : Result();
}

template <class T>
std::optional<T> flatten(std::optional<std::optional<T>> value) {
    return std::move(value).value_or(std::nullopt);
}
/// The value, or what `otherwise()` gives, which is called only then.
template <class T, class Closure>
T coalesceWith(std::optional<T> value, Closure&& otherwise) {
    return value ? *std::move(value) : std::invoke(otherwise);
}
template <class T, class Predicate>
std::optional<T> filter(std::optional<T> value, Predicate&& isKept) {
    return value && std::invoke(isKept, *value) ? std::move(value) : std::nullopt;
}

} // namespace kestovane::EmptyValue
