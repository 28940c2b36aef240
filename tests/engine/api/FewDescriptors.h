#pragma once

#include <sys/resource.h>
#include <unistd.h>
#ifdef __SANITIZE_THREAD__
#include <sanitizer/common_interface_defs.h>
#endif

/// Calls `body` while the process can open no descriptor, then while it can open one, and so on: `times` altogether.
template <class Body>
void withFewDescriptors(int times, const Body& body) {
#ifdef __SANITIZE_THREAD__
    // The sanitizer knows what isn't to be reported by its name. It reads the names once, and has to do it now.
    char name[16];
    __sanitizer_symbolize_pc(reinterpret_cast<void*>(&::getrlimit), "%f", name, sizeof name);
#endif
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
