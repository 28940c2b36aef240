#pragma once
// The system's cryptographic random source.

#include "platform/Error.h"

#include <cstdint>
#include <span>

namespace platform {

/// Fills all of `bytes`, or fails.
Result<> fillRandom(std::span<std::uint8_t> bytes);

} // namespace platform
