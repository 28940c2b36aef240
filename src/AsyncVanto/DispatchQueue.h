#pragma once
// Limits on how often an action runs on a queue, and running something there for its result. May be called
// from any thread. What waits on a queue is dropped when that is released, without a call of any closure.

#include "AsyncVanto/DispatchTimeInterval.h"
#include "platform/Queue.h"

#include <any>
#include <string>

namespace kestovane {

/// What calls of `throttle` and `debounce` have in common: any value that can be hashed and compared.
class LimitContext {
public:
    template <class T>
        requires requires(const T& value) { std::hash<T>()(value); }
    LimitContext(T value)
        : value_(std::move(value)), hash_(std::hash<T>()(std::any_cast<const T&>(value_))),
          equals_([](const std::any& a, const std::any& b) {
              const T* other = std::any_cast<T>(&b);
              return other && std::any_cast<const T&>(a) == *other;
          }) {}
    LimitContext(const char* text) : LimitContext(std::string(text)) {}

    friend bool operator==(const LimitContext& a, const LimitContext& b) { return a.equals_(a.value_, b.value_); }
    struct Hash {
        std::size_t operator()(const LimitContext& context) const { return context.hash_; }
    };

private:
    std::any value_;
    std::size_t hash_;
    bool (*equals_)(const std::any&, const std::any&);
};

/// Runs `work` on the queue and returns its result.
template <class Work>
auto concurrently(platform::Queue& queue, Work&& work) {
    return queue.sync(std::forward<Work>(work));
}

/// Runs `body(actor)` while nothing else happens on the actor: an object that is only touched on its
/// `executor()`, a queue.
template <class Actor, class Body>
auto performIsolated(Actor& actor, Body&& body) {
    return actor.executor().sync([&] { return body(actor); });
}

/// The first call of a burst runs its action at once; of the later ones within `interval`, the latest runs its
/// own when the interval is over. `onThrottle` is called, on the thread of the next call, when a waiting action
/// is superseded. Without a context, all calls for queues of one label belong together.
void throttle(platform::Queue&, DispatchTimeInterval interval, platform::Closure action,
              std::optional<LimitContext> context = {}, platform::Closure onThrottle = {});

/// The action runs when no further call has come for `interval`; a call that is superseded by the next one has
/// its `onDebounce` called instead, on the thread of that next call.
void debounce(platform::Queue&, DispatchTimeInterval interval, platform::Closure action,
              std::optional<LimitContext> context = {}, platform::Closure onDebounce = {});

} // namespace kestovane
