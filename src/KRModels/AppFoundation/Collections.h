#pragma once

#include "AsyncVanto/SequenceOperations.h"

#include <algorithm>
#include <map>
#include <set>

namespace kestovane {

/// Lets `body` change each element where it stands. One that fails ends the walk.
template <std::ranges::range Items, class Body>
platform::Result<> forEachInOut(Items& items, Body&& body) {
    for (auto& item : items)
        if (auto outcome = outcomeOf([&] { return body(item); }); !outcome) return platform::fail(outcome.error());
    return {};
}

/// The element at `index`; null when there is none: `if (auto* item = safe(items, 5)) *item = value;`
template <std::ranges::random_access_range Items>
auto* safe(Items& items, std::int64_t index) {
    return index >= 0 && index < std::ranges::ssize(items) ? &std::ranges::begin(items)[index] : nullptr;
}

/// Whether something is in all of them. There must be two at least.
template <class T>
bool nestedCollectionsHaveAtLeastOneCommonElement(const std::vector<std::vector<T>>& collections) {
    if (collections.size() < 2) return false;
    return std::ranges::any_of(collections.front(), [&](const T& element) {
        return std::ranges::all_of(collections,
                                   [&](const auto& other) { return std::ranges::count(other, element) > 0; });
    });
}

/// Without regard to order and repetition.
template <class T>
bool containsAtLeastTwoCollectionsWithSameElements(const std::vector<std::vector<T>>& collections) {
    std::set<std::set<T>> known;
    return std::ranges::any_of(collections, [&](const auto& collection) {
        return !known.emplace(collection.begin(), collection.end()).second;
    });
}

/// The same values under other keys. `combine(earlier, later)` settles which value two keys that become one have.
template <class Map, class Transform, class Combine>
auto mapKeys(const Map& map, Transform&& transform, Combine&& combine) {
    using Key = std::remove_cvref_t<std::invoke_result_t<Transform, const typename Map::key_type&>>;
    std::map<Key, typename Map::mapped_type> result;
    for (const auto& [key, value] : map)
        if (auto [place, isNew] = result.emplace(transform(key), value); !isNew)
            place->second = combine(place->second, value);
    return result;
}

} // namespace kestovane
