/*
 * Keeps one bit per counter in a ring of 64-bit words. The mutex covers both the test and the
 * update, so two threads can't both get true for the same counter.
 */
#include "engine/vpn-engine/crypto/Filter.h"

#include <algorithm>

namespace engine::crypto {

bool Filter::IsCounterValid(std::uint64_t counter) noexcept {
    constexpr std::uint64_t firstRefused = 0 - (words * wordBits - 62); // 2^64 - 8,130
    if (counter >= firstRefused) return false;

    std::lock_guard guard(mutex_);
    const std::uint64_t block = counter / wordBits;
    if (counter > last_) {
        const std::uint64_t lastBlock = last_ / wordBits;
        // A jump ahead clears the words it enters, which still hold bits from a lap ago: from 100
        // (block 1) to 200 (block 3), words 2 and 3. A longer jump stops after one lap.
        const std::uint64_t diff = std::min(block - lastBlock, words);
        for (std::uint64_t i = 1; i <= diff; ++i) ring_[(lastBlock + i) % words] = 0;
        last_ = counter;
    } else if (last_ - counter > (words - 1) * wordBits) {
        return false;
    }
    std::uint64_t& word = ring_[block % words];
    const std::uint64_t bit = std::uint64_t{1} << counter % wordBits;
    const bool fresh = (word & bit) == 0;
    word |= bit;
    return fresh;
}

} // namespace engine::crypto
