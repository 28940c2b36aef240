#pragma once

#include <array>
#include <cstdint>
#include <mutex>

namespace engine::crypto {

/// The replay window: each counter is accepted once, up to 8,128 behind the highest one. Any thread may ask.
class Filter {
public:
    /// Whether the counter is accepted; it is then taken. Ask only for datagrams that were authentic.
    bool IsCounterValid(std::uint64_t counter) noexcept;

private:
    static constexpr std::uint64_t wordBits = 64;
    static constexpr std::uint64_t words = 128;

    std::mutex mutex_;
    std::uint64_t last_ = 0;
    std::array<std::uint64_t, words> ring_{};
};

} // namespace engine::crypto
