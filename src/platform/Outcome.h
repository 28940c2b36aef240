#pragma once

#include "platform/Error.h"

#include <exception>
#include <type_traits>

namespace platform {

template <class T>
struct Fallible : std::false_type {
    using Value = T;
};
template <class T>
struct Fallible<Result<T>> : std::true_type {
    using Value = T;
};

/// What a closure that may fail, may return nothing, or neither, comes to.
template <class Closure>
auto outcomeOf(Closure&& closure) {
    using Answer = std::invoke_result_t<Closure&>;
    Result<typename Fallible<Answer>::Value> outcome;
    if constexpr (std::is_void_v<Answer>)
        closure();
    else
        outcome = closure();
    return outcome;
}

/// The same for one that makes threads or queues, which the system can refuse: an exception counts as a failure, too.
template <class Closure>
auto contained(Closure&& closure) -> decltype(outcomeOf(closure)) {
    try {
        return outcomeOf(closure);
    } catch (const std::exception& fault) {
        return fail(fault.what());
    }
}

} // namespace platform
