/*
 * Does saturating arithmetic on an optional count of nanoseconds, in which an empty optional
 * stands for never. The sum, difference and product test for never before they read a count, and
 * on overflow take the bound on the side where the true result lies.
 */
#include "AsyncVanto/DispatchTimeInterval.h"

#include <limits>

namespace kestovane {

namespace {

using Limits = std::numeric_limits<std::int64_t>;

std::int64_t limit(bool isNegative) { return isNegative ? Limits::min() : Limits::max(); }

} // namespace

const DispatchTimeInterval DispatchTimeInterval::never{std::optional<std::int64_t>()};

std::int64_t DispatchTimeInterval::multiplied(std::int64_t a, std::int64_t b) {
    std::int64_t product;
    // An overflowing product has two nonzero factors, so their signs alone choose the bound:
    // INT64_MAX seconds times 1000000000 becomes the maximum.
    return __builtin_mul_overflow(a, b, &product) ? limit((a < 0) != (b < 0)) : product;
}

DispatchTimeInterval operator+(DispatchTimeInterval a, DispatchTimeInterval b) {
    if (!a.nanoseconds_ || !b.nanoseconds_) return DispatchTimeInterval::never;
    std::int64_t sum;
    // A sum overflows only when both operands have the same sign, so the first one's sign is
    // enough.
    if (__builtin_add_overflow(*a.nanoseconds_, *b.nanoseconds_, &sum)) sum = limit(*a.nanoseconds_ < 0);
    return DispatchTimeInterval(std::optional(sum));
}

DispatchTimeInterval operator-(DispatchTimeInterval a, DispatchTimeInterval b) {
    if (!a.nanoseconds_ || !b.nanoseconds_) return DispatchTimeInterval::never;
    std::int64_t difference;
    // Overflow needs operands of opposite sign here: the minimum minus 1 stays the minimum.
    if (__builtin_sub_overflow(*a.nanoseconds_, *b.nanoseconds_, &difference)) difference = limit(*a.nanoseconds_ < 0);
    return DispatchTimeInterval(std::optional(difference));
}

DispatchTimeInterval operator*(DispatchTimeInterval a, std::int64_t factor) {
    if (!a.nanoseconds_) return a;
    return DispatchTimeInterval(std::optional(DispatchTimeInterval::multiplied(*a.nanoseconds_, factor)));
}

DispatchTimeInterval operator/(DispatchTimeInterval a, std::int64_t divisor) {
    if (!a.nanoseconds_ || divisor == 0) return DispatchTimeInterval::never;
    if (divisor == -1) return a * -1; // the one quotient that may not fit
    return DispatchTimeInterval(std::optional(*a.nanoseconds_ / divisor));
}

} // namespace kestovane
