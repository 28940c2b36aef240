#pragma once
// The time by which the waiting calls of one direction of a stream must have finished. It can be moved while one of
// them waits. Safe from any thread.

#include "engine/quic/net/SharedConnection.h"

#include <mutex>

namespace engine::quic {

class StreamDeadline {
public:
    explicit StreamDeadline(platform::Clock& clock) : current_(clock) {}

    /// `noTime` for none. Calls that wait now follow it too.
    void set(Time deadline);
    bool passed() const { return current().done(); }
    /// Tries `action` under the connection's lock until it returns true. Otherwise returns why it never did:
    /// ErrStreamDeadline or the end of the connection.
    std::optional<platform::Error> attempt(const SharedConnection&,
                                           const std::function<bool(StreamConnection&)>& action) const;

private:
    platform::Context current() const {
        std::lock_guard guard(mutex_);
        return current_;
    }

    mutable std::mutex mutex_;
    platform::Context current_; // cancelled when another one takes its place
};

} // namespace engine::quic
