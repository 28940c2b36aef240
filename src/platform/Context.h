#pragma once
// What a blocking function is given to know when to give up: cancellation, a deadline and the reason.

#include "platform/Clock.h"
#include "platform/Error.h"

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>

namespace platform {

/// The reasons that a context gives by itself.
extern const Error ErrCanceled;         // "context canceled"
extern const Error ErrDeadlineExceeded; // "context deadline exceeded"

/// Ends once: by `cancel`, by its deadline, or with its parent. Copies are the same context; safe from any
/// thread.
///
///     Context request = parent.withTimeout(2s);
///     auto socket = dial(request, address);   // returns request.error() when it ended meanwhile
class Context {
public:
    /// A context that ends only by `cancel`.
    explicit Context(Clock& clock = Clock::system());

    /// A child ends with its parent, and no later than `deadline`.
    Context withCancel() const { return withDeadline(never); }
    Context withDeadline(Instant deadline) const;
    Context withTimeout(Duration timeout) const { return withDeadline(clock().after(timeout)); }
    /// A child that also ends when `stop` is requested.
    Context withStop(const std::stop_token& stop) const;

    void cancel(const Error& cause = ErrCanceled) const;

    bool done() const { return error().has_value(); }
    /// Why it ended; nothing while it has not.
    std::optional<Error> error() const;
    Instant deadline() const;
    Clock& clock() const;

    /// Sleeps; false when the context ended first.
    bool sleep(Duration) const;

    /// Requested when the context is cancelled, by itself or through its parent. A passed deadline does not
    /// request it: waits take the deadline beside it.
    std::stop_token token() const;

    /// A descriptor that polls readable once the context is cancelled; for poll(2) beside other
    /// descriptors, with `pollTimeout()`. It belongs to the context.
    int descriptor() const;
    /// Throws when the system refuses the descriptor: whoever polls without it never hears of the end.
    void requireDescriptor() const;
    int pollTimeout() const { return clock().pollTimeout(deadline()); }

private:
    struct State;
    explicit Context(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

} // namespace platform
