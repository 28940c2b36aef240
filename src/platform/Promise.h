#pragma once
// A result that somebody supplies later, once.

#include "platform/Context.h"
#include "platform/Queue.h"

#include <vector>

namespace platform {

/// Settled once, with a value or an error; later attempts change nothing. Copies are the same promise.
///
///     Promise<int> answer;
///     queue.async([=] { answer.resolve(42); });
///     Result<int> result = answer.wait(context);
template <class T = void>
class Promise {
public:
    explicit Promise(Clock& clock = Clock::system()) : state_(std::make_shared<State>(clock)) {}
    static Promise settled(Result<T> result) {
        Promise promise;
        promise.settle(std::move(result));
        return promise;
    }

    /// False when it was settled before.
    bool settle(Result<T> result) const {
        std::vector<std::function<void(const Result<T>&)>> observers;
        {
            std::lock_guard guard(state_->mutex);
            if (state_->result) return false;
            state_->result.emplace(std::move(result));
            observers.swap(state_->observers);
            state_->condition.notify_all();
        }
        for (auto& observer : observers) observer(*state_->result);
        return true;
    }
    template <class... V>
    bool resolve(V&&... value) const {
        return settle(Result<T>(std::in_place, std::forward<V>(value)...));
    }
    bool reject(Error error) const { return settle(fail(std::move(error))); }

    bool isSettled() const {
        std::lock_guard guard(state_->mutex);
        return state_->result.has_value();
    }

    /// Blocks until it is settled, or the context ends: then the context's error. Never call it on a queue.
    Result<T> wait(const Context& context) const {
        std::stop_callback wake(context.token(), [state = state_.get()] {
            std::lock_guard guard(state->mutex);
            state->condition.notify_all();
        });
        std::unique_lock lock(state_->mutex);
        context.clock().waitUntil(lock, state_->condition, context.deadline(),
                                  [&] { return state_->result.has_value() || context.token().stop_requested(); });
        if (state_->result) return *state_->result;
        lock.unlock();
        return fail(context.error().value_or(ErrDeadlineExceeded));
    }
    Result<T> wait() const { return wait(Context(state_->clock)); }

    /// Calls `body` with the result: on `queue` when one is given, else on the thread that settles (at once
    /// when it is settled already).
    void then(Queue& queue, std::function<void(const Result<T>&)> body) const {
        observe([&queue, body = std::move(body)](const Result<T>& result) {
            queue.async([body, result] { body(result); });
        });
    }
    void then(std::function<void(const Result<T>&)> body) const { observe(std::move(body)); }

    /// Rejects with `error` unless it is settled within `delay`; `queue` keeps the time.
    const Promise& timeout(Queue& queue, Duration delay, Error error) const {
        WorkItem timer = queue.after(delay, [promise = *this, error] { promise.reject(error); });
        observe([timer](const Result<T>&) { timer.cancel(); });
        return *this;
    }

private:
    struct State {
        explicit State(Clock& clock) : clock(clock) {}
        Clock& clock;
        std::mutex mutex;
        std::condition_variable condition;
        std::optional<Result<T>> result;
        std::vector<std::function<void(const Result<T>&)>> observers;
    };
    void observe(std::function<void(const Result<T>&)> body) const {
        {
            std::lock_guard guard(state_->mutex);
            if (!state_->result) {
                state_->observers.push_back(std::move(body));
                return;
            }
        }
        body(*state_->result);
    }
    std::shared_ptr<State> state_;
};

} // namespace platform
