#pragma once

#include <sys/resource.h>
#include <unistd.h>

/// Calls `body` while the process can open no descriptor, then while it can open one, and so on: `times` altogether.
template <class Body>
void withFewDescriptors(int times, const Body& body) {
    rlimit usual;
    ::getrlimit(RLIMIT_NOFILE, &usual);
    const int next = ::dup(0);
    ::close(next);
    for (int free = 0; free < times; ++free) {
        const rlimit few{static_cast<rlim_t>(next + free), usual.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &few);
        body();
    }
    ::setrlimit(RLIMIT_NOFILE, &usual);
}
