#pragma once

#include <cstdio>
#include <fmt/format.h>

namespace platform::host {

/// A line for whoever started the program.
inline void say(const std::string& text) { fmt::print(stderr, "tellun-tunnel: {}\n", text); }

} // namespace platform::host
