#pragma once

#include "platform/Clock.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace platform {

/// Keeps what others can cause from coming more often than somebody can use it: a hundred times at once, then once a
/// second. For one thread at a time.
class Ration {
public:
    static constexpr int atOnce = 100;

    explicit Ration(Clock& clock = Clock::system()) : clock_(clock) {}

    /// How many were left out since the last one; nothing when this one is to be left out too.
    std::optional<std::uint64_t> take() {
        const Instant now = clock_.now();
        left_ = std::min<double>(atOnce, left_ + std::chrono::duration<double>(now - last_).count());
        last_ = now;
        if (left_ < 1) {
            ++leftOut_;
            return std::nullopt;
        }
        --left_;
        return std::exchange(leftOut_, 0);
    }
    /// Whether the next one comes too early.
    bool isEmpty() const { return left_ < 1; }

private:
    Clock& clock_;
    Instant last_ = clock_.now();
    double left_ = atOnce;
    std::uint64_t leftOut_ = 0;
};

} // namespace platform
