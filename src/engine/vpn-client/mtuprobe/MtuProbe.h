#pragma once
// Finds the largest IPv4 packet that reaches a host unfragmented: ICMP echo requests of falling sizes, sent
// with the don't-fragment flag, each with its size as sequence number. What may only have got lost is asked again.
// Blocks its caller for about a second, `Timeout` at the most.

#include "platform/Clock.h"
#include "platform/Error.h"

#include <functional>
#include <string>
#include <vector>

namespace engine::mtuprobe {

/// A value below 1 takes its default.
struct Options {
    int Min = 0; // bytes of the whole IPv4 packet; 1280
    int Max = 0; // 1500
    platform::Duration Timeout{};                // 2 s
    platform::Duration TimeoutAfterFirstReply{}; // how long to wait for larger answers; 500 ms
    platform::Duration SendInterval{};           // 5 ms
    int Step = 0;                                // distance between the sizes tried; 1
    std::function<bool(int)> ConnCallback;       // gets the ICMP socket before it is used

    platform::Result<> validate() const;
};

/// The largest size that was answered. The defaults are written back into `options`.
platform::Result<int> DiscoverMTU(const std::string& address, Options& options);

/// The sizes to try, largest first, for complete and valid options.
std::vector<int> candidates(const Options& options);

} // namespace engine::mtuprobe
