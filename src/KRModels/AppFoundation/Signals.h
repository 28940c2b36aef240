#pragma once
// Streams that push: whoever observes one is called for each value, and once for the end.
//
//     Signal<int> taps;
//     auto observation = taps.stream().start([](const StreamEvent<int>& event) { … }); // until it is released
//     taps.send(1);
//
// A stream is a recipe. Each start is a run of its own, unless a signal is behind it: then all hear the same.
//
// Any thread may send. An observer gets one event after the other, on the thread that sends it; what comes while it is
// busy, from another thread or from itself, is handed over when it returns, by the thread that it keeps busy. So nobody
// waits for an observer, and `send` may return before its event has arrived.

#include "AsyncVanto/Atomic.h"
#include "AsyncVanto/Turns.h"
#include "KRModels/AppFoundation/EmptyValue.h"
#include "platform/Context.h"

#include <deque>
#include <list>
#include <map>
#include <variant>

/// The operations on streams are here, and found by their arguments: `flatMap(taps.stream(), …)`.
namespace kestovane::Signals {

/// A value; nothing at the end; an error in place of the end, `platform::ErrCanceled` for an interruption.
template <class T>
using StreamEvent = platform::Result<std::optional<T>>;

template <class T>
bool isEnd(const StreamEvent<T>& event) {
    return !event || !*event;
}
/// The same end, for a stream of other values.
template <class U, class T>
StreamEvent<U> endOf(const StreamEvent<T>& event) {
    return event ? StreamEvent<U>(std::nullopt) : platform::fail(event.error());
}

/// Where the events of one run go. Copies are the same observer.
template <class T>
class StreamObserver {
public:
    using Handler = std::function<void(const StreamEvent<T>&)>;
    explicit StreamObserver(Handler handler) : handler_(std::make_shared<const Handler>(std::move(handler))) {}

    void operator()(const StreamEvent<T>& event) const {
        add(event);
        turns.run();
    }
    /// The event arrives with the next run of the turns.
    void add(const StreamEvent<T>& event) const {
        turns.add([turns = turns, handler = handler_, event] {
            if (isEnd(event)) turns.end();
            (*handler)(event);
        });
    }

    /// The handler's. Whoever makes one stream of several changes its state there, too.
    const Turns turns;

private:
    std::shared_ptr<const Handler> handler_;
};

template <class T>
class Stream {
public:
    using Value = T;
    /// Sends its events to the observer until what it returns is released.
    using Source = std::function<std::shared_ptr<void>(const StreamObserver<T>&)>;
    explicit Stream(Source source) : source_(std::move(source)) {}

    /// Nothing follows an end. Releasing the returned handle ends the run: then only a call that has begun on another
    /// thread goes on.
    [[nodiscard]] std::shared_ptr<void> start(typename StreamObserver<T>::Handler handler) const {
        const StreamObserver<T> observer(std::move(handler));
        return {nullptr, [turns = observer.turns, run = source_(observer)](void*) mutable {
                    turns.end();
                    run.reset();
                }};
    }

private:
    Source source_;
};

/// Where events are sent from. Copies are the same signal.
template <class T>
class Signal {
public:
    void send(const StreamEvent<T>& event) const {
        for (const auto& observer : add(event)) observer.turns.run();
    }

    /// Who comes after the end is interrupted at once.
    Stream<T> stream() const {
        return Stream<T>([state = state_](const StreamObserver<T>& observer) -> std::shared_ptr<void> {
            std::unique_lock lock(state->mutex);
            if (state->isOver) {
                lock.unlock();
                observer(platform::fail(platform::ErrCanceled));
                return nullptr;
            }
            auto place = state->observers.insert(state->observers.end(), observer);
            return {nullptr, [state, place](void*) {
                        std::list<StreamObserver<T>> released; // goes without the lock
                        std::lock_guard guard(state->mutex);
                        released.splice(released.end(), state->observers, place);
                    }};
        });
    }

private:
    template <class>
    friend class MutableProperty;

    /// All observers get the events in the same order. Returns those whose turns are now to run.
    std::list<StreamObserver<T>> add(const StreamEvent<T>& event) const {
        std::lock_guard guard(state_->mutex);
        if (state_->isOver) return {};
        state_->isOver = isEnd(event);
        for (const auto& observer : state_->observers) observer.add(event);
        return state_->observers;
    }

    struct State {
        std::mutex mutex;
        std::list<StreamObserver<T>> observers;
        bool isOver = false;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// A value that tells of its changes, the last of which is the value as it is. Copies are the same property.
template <class T>
class MutableProperty {
public:
    explicit MutableProperty(T initial = T()) : value_(std::make_shared<Atomic<T>>(std::move(initial))) {}

    T value() const { return value_->value(); }
    void setValue(T value) const {
        const auto observers = value_->modify([&](T& now) {
            auto told = changes_.add(StreamEvent<T>(value));
            std::swap(now, value);
            return told;
        });
        for (const auto& observer : observers) observer.turns.run();
    }
    Stream<T> signal() const { return changes_.stream(); }
    /// Begins with the value as it is, before `start` returns.
    Stream<T> producer() const {
        return Stream<T>([*this](const StreamObserver<T>& observer) {
            std::shared_ptr<void> run;
            observer.turns([&] { // nobody else has its turn yet: changes come behind the value
                value_->withValue([&](const T& now) {
                    observer.add(StreamEvent<T>(now));
                    run = changes_.stream().start(observer);
                });
            });
            return run;
        });
    }

private:
    std::shared_ptr<Atomic<T>> value_;
    Signal<T> changes_;
};

// MARK: sending

template <class T>
void send(const StreamObserver<T>& observer, const platform::Result<T>& result) {
    observer(result ? StreamEvent<T>(*result) : platform::fail(result.error()));
}
/// And the end, which a failure is already.
template <class T>
void sendAndComplete(const StreamObserver<T>& observer, const platform::Result<T>& result) {
    send(observer, result);
    if (result) observer(std::nullopt);
}

/// The value and the end.
template <class T>
Stream<T> identityProducer(T value) {
    return Stream<T>([value = std::move(value)](const StreamObserver<T>& observer) {
        sendAndComplete(observer, platform::Result<T>(value));
        return nullptr;
    });
}
/// The same as a signal: it is over before anybody can observe it.
template <class T>
Stream<T> identitySignal(const T&) {
    Signal<T> signal;
    signal.send(std::nullopt);
    return signal.stream();
}

// MARK: one stream

/// What `transform` makes of each value, but for those that it makes nothing of.
template <class T, class Transform>
auto compactMap(const Stream<T>& stream, Transform transform) {
    using U = typename std::invoke_result_t<Transform&, const T&>::value_type;
    return Stream<U>([=](const StreamObserver<U>& observer) {
        return stream.start([=](const StreamEvent<T>& event) mutable {
            if (isEnd(event))
                observer(endOf<U>(event));
            else if (std::optional<U> value = transform(**event))
                observer(StreamEvent<U>(std::move(value)));
        });
    });
}

template <class T>
Stream<std::monostate> ignoreValues(const Stream<T>& stream) {
    return compactMap(stream, [](const T&) { return std::optional(std::monostate()); });
}
template <class T>
Stream<T> skipEmpty(const Stream<T>& stream) {
    return compactMap(stream, [](const T& value) { return EmptyValue::nilIfEmpty(value); });
}

// MARK: two streams

/// Each value with the latest of `sampled`, from that one's first value to its end.
template <class T, class U>
Stream<std::pair<T, U>> withLatestFrom(const Stream<T>& stream, const Stream<U>& sampled) {
    using Pair = std::pair<T, U>;
    return Stream<Pair>([=](const StreamObserver<Pair>& observer) {
        auto latest = std::make_shared<Atomic<std::optional<U>>>();
        auto sampling = sampled.start([=](const StreamEvent<U>& event) {
            if (isEnd(event))
                observer(endOf<Pair>(event));
            else
                latest->setValue(**event);
        });
        auto running = stream.start([=](const StreamEvent<T>& event) {
            if (isEnd(event)) return;
            if (auto other = latest->value()) observer(StreamEvent<Pair>(Pair(**event, *other)));
        });
        return std::make_shared<std::pair<std::shared_ptr<void>, std::shared_ptr<void>>>(running, sampling);
    });
}

/// The first value of each, then the second of each, and so on: the other stream's in front.
template <class T, class U>
Stream<std::pair<U, T>> leftZip(const Stream<T>& stream, const Stream<U>& with) {
    using Pair = std::pair<U, T>;
    struct State {
        std::deque<U> others;
        std::deque<T> own;
        bool othersEnded = false, ownEnded = false;
    };
    return Stream<Pair>([=](const StreamObserver<Pair>& observer) {
        auto waiting = std::make_shared<State>(); // changes in the observer's turns
        auto take = [=](const auto& event, auto values, bool State::* ended) {
            observer.turns([=] {
                if (!event) return observer(platform::fail(event.error()));
                State& state = *waiting;
                if (*event)
                    (state.*values).push_back(**event);
                else
                    state.*ended = true;
                if (!state.others.empty() && !state.own.empty()) {
                    observer(StreamEvent<Pair>(Pair(state.others.front(), state.own.front())));
                    state.others.pop_front();
                    state.own.pop_front();
                }
                if ((state.othersEnded && state.others.empty()) || (state.ownEnded && state.own.empty()))
                    observer(std::nullopt);
            });
        };
        auto running = stream.start([=](const StreamEvent<T>& e) { take(e, &State::own, &State::ownEnded); });
        auto other = with.start([=](const StreamEvent<U>& e) { take(e, &State::others, &State::othersEnded); });
        return std::make_shared<std::pair<std::shared_ptr<void>, std::shared_ptr<void>>>(running, other);
    });
}

// MARK: a stream for each value

/// What becomes of the earlier inner streams when the next one comes.
enum class FlattenStrategy {
    merge, // they go on beside it
    concat, // it waits for their ends
    latest, // they are dropped
};

/// The values of the streams that `transform` makes. It ends when all of them have, or with the first error.
template <class T, class Transform>
auto flatMap(const Stream<T>& stream, FlattenStrategy strategy, Transform transform) {
    using Inner = std::invoke_result_t<Transform&, const T&>;
    using U = typename Inner::Value;
    /// Only used in the observer's turns: what an inner stream sends at once comes when it has been started.
    struct Run : std::enable_shared_from_this<Run> {
        Run(const StreamObserver<U>& observer, FlattenStrategy strategy, const Transform& transform)
            : observer(observer), strategy(strategy), transform(transform) {}

        const StreamObserver<U> observer;
        const FlattenStrategy strategy;
        Transform transform;
        std::map<std::uint64_t, std::shared_ptr<void>> running; // by number
        std::deque<Inner> waiting;
        std::uint64_t next = 0;
        bool outerEnded = false;

        void take(const StreamEvent<T>& event) {
            if (!event) return observer(platform::fail(event.error()));
            if (*event)
                waiting.push_back(transform(**event));
            else
                outerEnded = true;
            goOn();
        }
        void take(std::uint64_t number, const StreamEvent<U>& event) {
            if (!running.contains(number)) return; // dropped for a newer one
            if (!event || *event) return observer(event);
            running.erase(number);
            goOn();
        }
        void goOn() {
            if (!waiting.empty() && (strategy != FlattenStrategy::concat || running.empty())) {
                if (strategy == FlattenStrategy::latest) running.clear();
                const std::uint64_t number = next++;
                running[number] =
                    waiting.front().start([weak = this->weak_from_this(), number](const StreamEvent<U>& event) {
                        if (auto run = weak.lock()) run->observer.turns([=] { run->take(number, event); });
                    });
                waiting.pop_front();
            }
            if (outerEnded && running.empty()) observer(std::nullopt);
        }
    };
    return Stream<U>([=](const StreamObserver<U>& observer) {
        auto run = std::make_shared<Run>(observer, strategy, transform);
        auto outer = stream.start([=](const StreamEvent<T>& event) { run->observer.turns([=] { run->take(event); }); });
        return std::make_shared<std::pair<std::shared_ptr<Run>, std::shared_ptr<void>>>(run, outer);
    });
}

/// Only the newest inner stream counts.
template <class T, class Transform>
auto switchMap(const Stream<T>& stream, Transform transform) {
    return flatMap(stream, FlattenStrategy::latest, std::move(transform));
}
/// Starts `next` anew at every value.
template <class U>
Stream<U> then(const Stream<std::monostate>& stream, const Stream<U>& next) {
    return switchMap(stream, [=](std::monostate) { return next; });
}

/// Pairs of the value and each value of its inner stream.
template <class T, class Transform>
auto flatMapZip(const Stream<T>& stream, FlattenStrategy strategy, Transform transform) {
    return flatMap(stream, strategy, [=](const T& value) mutable {
        return compactMap(transform(value), [=](const auto& inner) { return std::optional(std::pair(value, inner)); });
    });
}
template <class T, class Transform>
auto switchMapZip(const Stream<T>& stream, Transform transform) {
    return flatMapZip(stream, FlattenStrategy::latest, std::move(transform));
}
/// The inner value in front.
template <class T, class Transform>
auto flatMapLeftZip(const Stream<T>& stream, FlattenStrategy strategy, Transform transform) {
    return flatMap(stream, strategy, [=](const T& value) mutable {
        return compactMap(transform(value), [=](const auto& inner) { return std::optional(std::pair(inner, value)); });
    });
}
template <class T, class Transform>
auto switchMapLeftZip(const Stream<T>& stream, Transform transform) {
    return flatMapLeftZip(stream, FlattenStrategy::latest, std::move(transform));
}
/// For a stream of pairs, with `transform(first)(second)`: the inner value and the pair's second one.
template <class A, class B, class Transform>
auto flatMapCurriedZip(const Stream<std::pair<A, B>>& stream, FlattenStrategy strategy, Transform transform) {
    return flatMap(stream, strategy, [=](const std::pair<A, B>& pair) mutable {
        return compactMap(transform(pair.first)(pair.second),
                          [=](const auto& inner) { return std::optional(std::pair(inner, pair.second)); });
    });
}
template <class A, class B, class Transform>
auto switchMapCurriedZip(const Stream<std::pair<A, B>>& stream, Transform transform) {
    return flatMapCurriedZip(stream, FlattenStrategy::latest, std::move(transform));
}

} // namespace kestovane::Signals

namespace kestovane {

using Signals::FlattenStrategy;
using Signals::MutableProperty;
using Signals::Signal;
using Signals::Stream;
using Signals::StreamEvent;
using Signals::StreamObserver;

} // namespace kestovane
