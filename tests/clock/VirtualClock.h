#pragma once

#include "platform/Clock.h"

namespace platform {

/// A clock that moves only when told to. Queues, timers, sleeps and waits made with it follow.
class VirtualClock final : public Clock {
public:
    explicit VirtualClock(Date start = {1'700'000'000});
    ~VirtualClock() override;

    Instant now() const override;
    Date date() const override;

    /// Moves time on, stopping at every deadline on the way until what became due there has run.
    void advance(Duration);

    /// Moves from deadline to deadline until `done()` is true; false when `limit` of virtual time has passed
    /// first. `done` is asked again after every step.
    bool advanceUntil(const std::function<bool()>& done, Duration limit = std::chrono::hours(1));

    /// Waits until everything due has run, for 2 s of real time at the most. A thread that sleeps outside this
    /// clock, in a system call say, gets 20 ms.
    void settle();

    /// Sets the wall clock alone, as a user might.
    void setDate(Date);

    bool waitUntil(std::unique_lock<std::mutex>&, std::condition_variable&, Instant,
                   const std::function<bool()>&) override;
    int pollTimeout(Instant) const override;
    std::shared_ptr<void> registerPoller(Poller) override;
    std::shared_ptr<void> enterThread() override;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform
