#pragma once
// A list that many threads read and change at once. Readers see a whole state of the list and never wait for
// each other's closures; what a thread has written, every later read sees. Copies are the same list.
//
// In JSON it is the plain array of its elements.

#include "AsyncVanto/SequenceOperations.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <random>

namespace kestovane {

/// A closure that can fail returns a Result, and so does the operation then (see SequenceOperations.h). It
/// works on the list as it stood at the call, and may use the same list.
template <class Element>
class QueueProtectedArray {
public:
    using Elements = std::vector<Element>;

    QueueProtectedArray() : QueueProtectedArray(Elements()) {}
    QueueProtectedArray(Elements elements)
        : state_(std::make_shared<State>(std::make_shared<Elements>(std::move(elements)))) {}
    QueueProtectedArray(std::initializer_list<Element> elements) : QueueProtectedArray(Elements(elements)) {}
    template <std::ranges::range Sequence>
    explicit QueueProtectedArray(const Sequence& elements)
        : QueueProtectedArray(Elements(elements.begin(), elements.end())) {}

    // Copies only: what was moved from would have no list.
    QueueProtectedArray(const QueueProtectedArray&) = default;
    QueueProtectedArray& operator=(const QueueProtectedArray&) = default;

    std::size_t count() const { return now()->size(); }
    bool isEmpty() const { return now()->empty(); }
    std::optional<Element> last() const {
        auto elements = now();
        return elements->empty() ? std::nullopt : std::optional<Element>(elements->back());
    }
    template <class Predicate>
    auto first(Predicate&& where) const {
        return walk(*now(), where, std::optional<Element>(), [](auto& answer, const auto& element, bool matches) {
            if (matches) answer = element;
            return !matches;
        });
    }
    template <class Predicate>
        requires std::invocable<Predicate&, const Element&>
    auto contains(Predicate&& where) const {
        return walk(*now(), where, false, [](bool& answer, const auto&, bool matches) {
            answer = matches;
            return !matches;
        });
    }
    bool contains(const Element& element) const
        requires std::equality_comparable<Element>
    {
        auto elements = now();
        return std::ranges::find(*elements, element) != elements->end();
    }
    template <class Predicate>
    auto filter(Predicate&& isKept) const {
        return asyncFilter(*now(), isKept);
    }
    template <class Transform>
    auto map(Transform&& transform) const {
        return asyncMap(*now(), transform);
    }
    std::optional<Element> randomElement() const {
        thread_local std::minstd_rand generator{std::random_device{}()};
        auto elements = now();
        if (elements->empty()) return std::nullopt;
        return (*elements)[std::uniform_int_distribution<std::size_t>(0, elements->size() - 1)(generator)];
    }
    Elements makeCopy() const { return *now(); }

    void set(Elements newArray) {
        change([&](Elements& elements) { elements = std::move(newArray); });
    }
    void append(Element element) {
        change([&](Elements& elements) { elements.push_back(std::move(element)); });
    }
    template <std::ranges::range Sequence>
        requires(!std::convertible_to<Sequence, Element>)
    void append(const Sequence& contentsOf) {
        change([&](Elements& elements) { elements.insert(elements.end(), contentsOf.begin(), contentsOf.end()); });
    }
    void removeAll() { set({}); }

private:
    // Whoever reads keeps the elements that it found; whoever writes puts new ones in their place.
    struct State {
        explicit State(std::shared_ptr<const Elements> elements) : elements(std::move(elements)) {}
        std::mutex mutex;
        std::shared_ptr<const Elements> elements;
    };
    std::shared_ptr<const Elements> now() const {
        std::lock_guard guard(state_->mutex);
        return state_->elements;
    }
    template <class Change>
    void change(const Change& apply) {
        std::shared_ptr<const Elements> before; // released after the lock
        std::lock_guard guard(state_->mutex);
        auto elements = std::make_shared<Elements>(*state_->elements);
        apply(*elements);
        before = std::exchange(state_->elements, std::move(elements));
    }
    std::shared_ptr<State> state_;
};

} // namespace kestovane

namespace coding {
template <class T>
struct Codec;

template <class Element>
struct Codec<kestovane::QueueProtectedArray<Element>> {
    using Array = kestovane::QueueProtectedArray<Element>;
    static auto encode(const Array& array) { return Codec<std::vector<Element>>::encode(array.makeCopy()); }
    static platform::Result<Array> decode(const auto& json, const auto& path) {
        auto elements = Codec<std::vector<Element>>::decode(json, path);
        if (!elements) return platform::fail(elements.error());
        return Array(std::move(*elements));
    }
};
} // namespace coding
