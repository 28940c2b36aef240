/*
 * Lets waiting stream calls follow a deadline that moves: set swaps in a new context and cancels
 * the old one, whereupon attempt goes round again with the new.
 */
#include "engine/quic/net/StreamDeadline.h"

namespace engine::quic {

void StreamDeadline::set(Time deadline) {
    const platform::Context next =
        platform::Context(current().clock()).withDeadline(isSet(deadline) ? deadline : platform::never);
    std::unique_lock lock(mutex_);
    const platform::Context previous = std::exchange(current_, next);
    lock.unlock();
    // Only after the swap, or a woken attempt could pick up the cancelled context again; and
    // outside the lock, which current() takes.
    previous.cancel();
}

std::optional<platform::Error> StreamDeadline::attempt(const SharedConnection& conn,
                                                       const std::function<bool(StreamConnection&)>& action) const {
    for (;;) {
        const platform::Context context = current();
        if (conn.attempt(context, action)) return std::nullopt;
        if (conn.Context().done()) return conn.Context().error();
        // A requested stop means that set replaced the context; otherwise its time ran out.
        if (!context.token().stop_requested()) return ErrStreamDeadline;
    }
}

} // namespace engine::quic
