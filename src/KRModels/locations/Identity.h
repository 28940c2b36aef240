#pragma once
// Values that are told apart by some of their fields only: `identity()` gives these as a tuple, and with it equality
// and hash.

#include <functional>
#include <tuple>

namespace kestovane {

template <class T>
concept Identified = requires(const T& value) { std::tuple_size<decltype(value.identity())>::value; };

template <Identified T>
bool operator==(const T& a, const T& b) {
    return a.identity() == b.identity();
}

} // namespace kestovane

template <kestovane::Identified T>
struct std::hash<T> {
    std::size_t operator()(const T& value) const noexcept {
        std::size_t hash = 0;
        auto add = [&]<class F>(const F& field) { hash = (hash ^ std::hash<F>()(field)) * 0x9E3779B97F4A7C15; };
        std::apply([&](const auto&... fields) { (add(fields), ...); }, value.identity());
        return hash;
    }
};
