#pragma once
// One pass over a range with a closure that may fail: it returns either a plain value or a Result of one, and
// the operation does the same. A failure ends the pass at once and is the operation's result.
//
//     asyncMap(numbers, [](int n) { return 2 * n; });                         // std::vector<int>
//     asyncMap(hosts, [&](const auto& h) { return lookUp(context, h); });     // Result<std::vector<Address>>
//
// The closure may block; it is called on the caller's thread, in order, for one element after the other.

#include "platform/Outcome.h"

#include <functional>
#include <ranges>
#include <vector>

namespace kestovane {

using platform::Fallible;
using platform::outcomeOf;

/// The common walk: hands each element, with what `closure` made of it, to `use(answer, element, value)`
/// until that returns false.
template <std::ranges::range Sequence, class Closure, class Answer, class Use>
auto walk(Sequence&& sequence, Closure&& closure, Answer answer, const Use& use) {
    using Element = std::ranges::range_reference_t<Sequence>;
    using Outcome = Fallible<std::remove_cvref_t<std::invoke_result_t<Closure&, Element>>>;
    using Return = std::conditional_t<Outcome::value, platform::Result<Answer>, Answer>;
    for (auto&& element : sequence) {
        if constexpr (Outcome::value) {
            auto outcome = std::invoke(closure, element);
            if (!outcome) return Return(platform::fail(outcome.error()));
            if (!use(answer, element, *std::move(outcome))) break;
        } else if (!use(answer, element, std::invoke(closure, element))) {
            break;
        }
    }
    return Return(std::move(answer));
}

/// The results, in order.
template <std::ranges::range Sequence, class Closure>
auto asyncMap(Sequence&& sequence, Closure&& transform) {
    using Element = std::ranges::range_reference_t<Sequence>;
    using Value = typename Fallible<std::remove_cvref_t<std::invoke_result_t<Closure&, Element>>>::Value;
    return walk(sequence, transform, std::vector<Value>(), [](auto& answer, auto&&, Value value) {
        answer.push_back(std::move(value));
        return true;
    });
}

/// The elements for which `isKept` is true, in order.
template <std::ranges::range Sequence, class Closure>
auto asyncFilter(Sequence&& sequence, Closure&& isKept) {
    using Element = std::ranges::range_value_t<Sequence>;
    return walk(sequence, isKept, std::vector<Element>(), [](auto& answer, const auto& element, bool kept) {
        if (kept) answer.push_back(element);
        return true;
    });
}

/// For a closure that can fail; any other is served by a plain loop.
template <std::ranges::range Sequence, class Closure>
platform::Result<> asyncForEach(Sequence&& sequence, Closure&& closure) {
    for (auto&& element : sequence)
        if (platform::Result<> outcome = std::invoke(closure, element); !outcome) return outcome;
    return {};
}

} // namespace kestovane
