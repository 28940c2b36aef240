#pragma once

#include <algorithm>
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

namespace platform::host {

/// A line for whoever started the program. It is lost when nobody reads: that must not hold up a tunnel's end. Parts of
/// it may come from elsewhere: they can't begin another line, or steer the terminal.
inline void say(std::string text) {
    std::ranges::replace_if(text, [](unsigned char c) { return c < ' ' || c == 0x7f; }, ' ');
    const std::string line = fmt::format("tellun-tunnel: {}\n", text);
    pollfd output{STDERR_FILENO, POLLOUT, 0};
    if (::poll(&output, 1, 100) <= 0 || ::write(output.fd, line.data(), line.size()) < 0) return;
}

} // namespace platform::host
