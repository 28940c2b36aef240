#pragma once
// What the benchmark sends between two hosts, and what it measures meanwhile.

#include "rig/Network.h"

#include <chrono>
#include <string>

struct Measurement {
    double gigabitsPerSecond = 0;
    double cpuSecondsPerGigabyte = 0; // of the processes given
    double pingMedian = 0, pingWorst = 0; // milliseconds; the 99th percentile
};

/// Fills one TCP connection from one host to the other for `duration`, after a warm-up, with 100 pings a second
/// beside it when `pings` is set.
Measurement measure(const rig::Host& from, const rig::Host& to, const std::string& address,
                    const std::vector<pid_t>& processes, std::chrono::duration<double> warmUp,
                    std::chrono::duration<double> duration, bool pings);
