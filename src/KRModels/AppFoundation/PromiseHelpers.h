#pragma once
// What several callers do with work that may fail or take too long.

#include "AsyncVanto/SequenceOperations.h"
#include "platform/NotificationCenter.h"
#include "platform/Promise.h"
#include "platform/Property.h"

namespace kestovane {

struct PromiseError {
    static const platform::Error timeout;
    static const platform::Error invalidResult; // the result lacks the expected form
};

/// Calls `body` until it succeeds, `times` more than once at the most, with `cooldown` between the attempts; blocks
/// the calling thread meanwhile. Returns the last attempt's result. A cancelled attempt is not repeated, and the
/// context's end is one.
///
///     auto status = retry(context, 3, 1s, [&] { return client.status(context); });
template <class Body>
auto retry(const platform::Context& context, int times, platform::Duration cooldown, Body&& body) {
    for (int attempt = 0;; ++attempt) {
        auto outcome = body();
        if (outcome || outcome.error().is(platform::ErrCanceled) || attempt >= times) return outcome;
        if (!context.sleep(cooldown)) return decltype(outcome)(platform::fail(*context.error()));
    }
}
/// For work that is under way: asks the same promise again and repeats nothing.
template <class T>
platform::Result<T> retry(const platform::Context& context, int times, platform::Duration cooldown,
                          const platform::Promise<T>& promise) {
    return retry(context, times, cooldown, [&] { return promise.wait(context); });
}

/// As `promise`, but rejected with `PromiseError::timeout` when that takes longer; the work behind it goes on.
/// `queue` keeps the time.
template <class T>
platform::Promise<T> timeout(const platform::Promise<T>& promise, platform::Queue& queue, platform::Duration after) {
    platform::Promise<T> result(queue.clock());
    result.timeout(queue, after, PromiseError::timeout);
    promise.then([result](const platform::Result<T>& outcome) { result.settle(outcome); });
    return result;
}

enum class CatchPolicy { allErrors, allErrorsExceptCancellation };

/// As `promise`, with `transform(error)` in place of its error. The transform runs on `on`.
template <class T, class Transform>
platform::Promise<T> mapError(const platform::Promise<T>& promise, platform::Queue& on, CatchPolicy policy,
                              Transform transform) {
    platform::Promise<T> result(on.clock());
    promise.then(on, [=](const platform::Result<T>& outcome) {
        bool isPassedOn = outcome || (policy == CatchPolicy::allErrorsExceptCancellation &&
                                      outcome.error().is(platform::ErrCanceled));
        result.settle(isPassedOn ? outcome : platform::fail(transform(outcome.error())));
    });
    return result;
}

/// Whatever can be told that its work has failed.
template <class T>
concept Rejectable = requires(const T& object, platform::Error error) { object.reject(error); };

namespace Notification {
/// The next notification of that name; of those that `object` accepts, when it is given.
platform::Promise<platform::Notification> observe(platform::NotificationCenter&, const std::string& once,
                                                  std::function<bool(const platform::Notification&)> object = {});
} // namespace Notification

namespace KeyValue {

/// The next value of the key, on anything that offers `observe(key, changed)`, such as a preference store.
template <class Observable>
platform::Promise<std::optional<platform::Property>> observe(Observable& object, const std::string& keyPath) {
    platform::Promise<std::optional<platform::Property>> next;
    // The observation lives until the promise is settled.
    auto observer = std::make_shared<std::shared_ptr<void>>();
    *observer =
        object.observe(keyPath, [next](const std::optional<platform::Property>& value) { next.resolve(value); });
    next.then([observer](const auto&) { observer->reset(); });
    return next;
}

} // namespace KeyValue

} // namespace kestovane
