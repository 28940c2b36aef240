#pragma once

#include "platform/Queue.h"

namespace kestovane {

/// Steps that run one after the other, in the order in which they came, without a thread of their own: who adds one
/// runs it, or else the thread that is busy with an earlier one. So nobody waits, and no step runs inside another.
/// Copies are the same turns. Safe from any thread.
class Turns {
public:
    Turns();

    void operator()(platform::Closure step) const {
        add(std::move(step));
        run();
    }
    /// For callers that hold a lock, which no step may need: the step waits for the next `run`.
    void add(platform::Closure step) const;
    void run() const;

    /// Drops the steps that have not begun, and all that come later.
    void end() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace kestovane
