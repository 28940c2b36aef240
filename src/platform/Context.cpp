/*
 * Keeps contexts as a tree of shared states in which an end travels from parent to child.
 * Cancelling records the first cause, makes the descriptor readable and then requests stop, which
 * runs the callbacks that cancel the children in turn. Deadlines are not propagated: a child takes
 * the earlier one when it is made, and `error` compares it with the clock when asked. The state's
 * mutex guards the cause and the descriptor.
 */
#include "platform/Context.h"

#include "platform/Descriptor.h"

#include <cerrno>
#include <sys/eventfd.h>
#include <system_error>

namespace platform {

// Made before all other constants: those of other files are built from them.
[[gnu::init_priority(1000)]] const Error ErrCanceled{"context canceled"};
[[gnu::init_priority(1000)]] const Error ErrDeadlineExceeded{"context deadline exceeded"};

struct Context::State {
    State(Clock& clock, Instant deadline) : clock(clock), deadline(deadline) {}

    Clock& clock;
    const Instant deadline;
    std::stop_source stop;

    std::mutex mutex;
    std::optional<Error> cause;
    Descriptor descriptor;

    // Follows the parent and any other token; released first, so that no callback runs on a dead state.
    std::shared_ptr<State> parent;
    std::optional<std::stop_callback<std::function<void()>>> followParent, followToken;

    void cancel(const Error& why) {
        {
            std::lock_guard guard(mutex);
            // The first cause stays; later calls change nothing.
            if (cause) return;
            cause = why;
            if (descriptor) ::eventfd_write(descriptor.get(), 1);
        }
        // Outside the lock, because this runs the callbacks on the calling thread, and those of
        // children lock this mutex to read the cause.
        stop.request_stop();
    }
};

Context::Context(Clock& clock) : state_(std::make_shared<State>(clock, never)) {}

Context Context::withDeadline(Instant deadline) const {
    auto child = std::make_shared<State>(state_->clock, std::min(deadline, state_->deadline));
    // Set before the callback exists: if the parent has already ended, the callback runs inside
    // `emplace` and reads it.
    child->parent = state_;
    // A plain pointer, since a shared one would make the state own itself and never be freed.
    child->followParent.emplace(state_->stop.get_token(), [child = child.get()] {
        std::optional<Error> cause;
        {
            std::lock_guard guard(child->parent->mutex);
            cause = child->parent->cause;
        }
        child->cancel(cause.value_or(ErrCanceled));
    });
    return Context(child);
}

Context Context::withStop(const std::stop_token& stop) const {
    Context child = withCancel();
    child.state_->followToken.emplace(stop, [state = child.state_.get()] { state->cancel(ErrCanceled); });
    return child;
}

void Context::cancel(const Error& cause) const { state_->cancel(cause); }

std::optional<Error> Context::error() const {
    {
        std::lock_guard guard(state_->mutex);
        // A recorded cause wins over a deadline that has passed as well.
        if (state_->cause) return state_->cause;
    }
    if (state_->deadline != never && state_->clock.now() >= state_->deadline) return ErrDeadlineExceeded;
    return std::nullopt;
}

Instant Context::deadline() const { return state_->deadline; }
Clock& Context::clock() const { return state_->clock; }
std::stop_token Context::token() const { return state_->stop.get_token(); }

bool Context::sleep(Duration duration) const {
    // The result is dropped, because a sleep cut short by the context's own deadline runs to its
    // end and still has to count as false.
    clock().sleepUntil(std::min(clock().after(duration), deadline()), token());
    return !done();
}

int Context::descriptor() const {
    std::lock_guard guard(state_->mutex);
    // Made on first request, under the mutex that `cancel` takes: an earlier cancellation gives
    // the counter a start of 1, a later one finds the descriptor and writes to it.
    if (!state_->descriptor)
        state_->descriptor = Descriptor(::eventfd(state_->cause ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK));
    return state_->descriptor.get();
}

void Context::requireDescriptor() const {
    if (descriptor() < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

} // namespace platform
