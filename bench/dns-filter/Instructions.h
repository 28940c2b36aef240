#pragma once

#include <functional>

/// The number of instructions that `body` takes, the call included: counted one by one, the same on a busy machine. -1
/// where processes may not be traced.
long countInstructions(const std::function<void()>& body);
