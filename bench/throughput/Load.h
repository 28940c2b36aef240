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

struct Load {
    int flows = 1;          // TCP connections
    std::string congestion; // the kernel's way to control them; empty for its usual one
    double gigabitsPerSecond = 0; // of all together; 0 for as much as possible
};

/// Fills TCP connections from one host to the other for `duration`, after a warm-up, with 100 pings a second beside
/// them.
Measurement measure(const rig::Host& from, const rig::Host& to, const std::string& address,
                    const std::vector<pid_t>& processes, std::chrono::duration<double> duration, const Load&);

/// How many datagrams of 64 bytes arrive in a second when as many as possible are sent.
double smallPacketsPerSecond(const rig::Host& from, const rig::Host& to, const std::string& address,
                             std::chrono::duration<double> duration);
