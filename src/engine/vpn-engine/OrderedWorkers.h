#pragma once

#include "platform/Task.h"

#include <atomic>

namespace engine::vpn_engine {

/// Threads that share one stream of packets: they work in parallel and still give out their results in order. A
/// worker
///   1. locks `reading`, takes in packets, draws a ticket, and unlocks,
///   2. does its work,
///   3. awaits its turn, writes, and passes the turn on. Every ticket must be passed on.
/// A single worker never waits for another.
class OrderedWorkers {
public:
    ~OrderedWorkers() { stop(); }

    void start(const std::string& name, int count, const std::function<void()>& body);
    /// Ends the context, and returns when all workers have ended.
    void stop();

    /// For what a worker waits for beside packets.
    const platform::Context& context() const { return context_; }

    std::mutex reading;
    std::uint32_t draw() noexcept { return next_++; }
    void await(std::uint32_t ticket) const noexcept {
        for (std::uint32_t turn; (turn = turn_.load(std::memory_order_acquire)) != ticket;) turn_.wait(turn);
    }
    void pass() noexcept {
        turn_.fetch_add(1, std::memory_order_release);
        turn_.notify_all();
    }

private:
    std::uint32_t next_ = 0; // guarded by `reading`
    std::atomic<std::uint32_t> turn_ = 0;
    const platform::Context context_;
    std::vector<platform::Task<>> tasks_;
};

} // namespace engine::vpn_engine
