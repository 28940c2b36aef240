#pragma once
// What follows from a result, without a branch at every step:
//
//     return ResultHelpers::map(lookUp(host), [](const Address& a) { return a.text(); });
//
// A closure that may fail returns a result itself, and gets nothing when a success has no value. Alternatives are
// closures too, called only when they are needed. What would get or throw elsewhere is the result as it is.

#include "AsyncVanto/SequenceOperations.h"
#include "KRLog/CallSite.h"

#include <optional>

namespace kestovane::ResultHelpers {

/// Any error at all, as an error.
using AnyError = platform::Error;

// MARK: making one

/// The value, or the error that `failWith()` gives.
template <class T, class Failure>
platform::Result<T> resultOf(std::optional<T> value, Failure&& failWith) {
    return value ? platform::Result<T>(*std::move(value)) : platform::fail(std::invoke(failWith));
}
/// Success without an error.
inline platform::Result<> resultOf(const std::optional<platform::Error>& error) {
    return error ? platform::Result<>(platform::fail(*error)) : platform::Result<>();
}
/// What a closure comes to that may fail or not.
template <class Closure>
auto catching(Closure&& closure) {
    return outcomeOf(closure);
}

/// An error of no kind of its own, which remembers its place: `error.as<CallSite>()`.
inline constexpr const char* errorDomain = "com.kestovane.models.result";
platform::Error error(const std::optional<std::string>& message, CallSite site = std::source_location::current());

// MARK: looking at one

template <class T>
std::optional<T> value(const platform::Result<T>& result) {
    return result ? std::optional<T>(*result) : std::nullopt;
}
template <class T>
std::optional<platform::Error> error(const platform::Result<T>& result) {
    return result ? std::nullopt : std::optional(result.error());
}
template <class T>
bool isSuccess(const platform::Result<T>& result) {
    return result.has_value();
}
template <class T>
bool isFailure(const platform::Result<T>& result) {
    return !result;
}
template <class T, class Use>
decltype(auto) invokeWithValue(const platform::Result<T>& success, Use&& use) {
    if constexpr (std::is_void_v<T>)
        return std::invoke(use);
    else
        return std::invoke(use, *success);
}
template <class T, class Success, class Failure>
auto analysis(const platform::Result<T>& result, Success&& ifSuccess, Failure&& ifFailure) {
    return result ? invokeWithValue(result, ifSuccess) : std::invoke(ifFailure, result.error());
}

// MARK: going on from a success

template <class T, class Transform>
auto map(const platform::Result<T>& result, Transform&& transform) {
    auto go = [&] { return invokeWithValue(result, transform); };
    using Outcome = decltype(outcomeOf(go));
    return result ? outcomeOf(go) : Outcome(platform::fail(result.error()));
}
template <class T, class Transform>
auto flatMap(const platform::Result<T>& result, Transform&& transform) {
    return map(result, transform);
}
template <class T, class Transform>
auto tryMap(const platform::Result<T>& result, Transform&& transform) {
    return map(result, transform);
}

/// Both values, or the first error.
template <class T, class Other>
auto fanout(const platform::Result<T>& result, Other&& other) {
    return map(result, [&](const T& value) {
        return map(outcomeOf(other), [&](const auto& second) { return std::pair(value, second); });
    });
}
template <class T, class Other>
auto zip(const platform::Result<T>& result, Other&& other) {
    return fanout(result, other);
}

// MARK: going on from a failure

template <class T, class Transform>
platform::Result<T> mapError(platform::Result<T> result, Transform&& transform) {
    return result ? std::move(result) : platform::Result<T>(platform::fail(std::invoke(transform, result.error())));
}
template <class T, class Transform>
platform::Result<T> flatMapError(platform::Result<T> result, Transform&& transform) {
    return result ? std::move(result) : platform::Result<T>(std::invoke(transform, result.error()));
}
template <class T, class Success, class Failure>
auto bimap(const platform::Result<T>& result, Success&& success, Failure&& failure) {
    return mapError(map(result, success), failure);
}
template <class T, class Alternative>
T recover(platform::Result<T> result, Alternative&& alternative) {
    return result ? *std::move(result) : std::invoke(alternative);
}
template <class T, class Alternative>
platform::Result<T> recoverWith(platform::Result<T> result, Alternative&& alternative) {
    return result ? std::move(result) : platform::Result<T>(std::invoke(alternative));
}

} // namespace kestovane::ResultHelpers
