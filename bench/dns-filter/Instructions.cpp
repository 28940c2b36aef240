#include "Instructions.h"

#include <csignal>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

/// Steps through a child between two signals that it sends itself.
long stepsThrough(const std::function<void()>& body) {
    const pid_t child = ::fork();
    if (child == 0) {
        if (::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) ::_exit(1);
        body(); // brings it into the caches, and binds what is bound late
        ::raise(SIGUSR1);
        body();
        ::raise(SIGUSR1);
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    if (!WIFSTOPPED(status)) return -1;
    long steps = 0;
    do {
        ++steps;
        ::ptrace(PTRACE_SINGLESTEP, child, nullptr, nullptr);
        ::waitpid(child, &status, 0);
    } while (WIFSTOPPED(status) && WSTOPSIG(status) == SIGTRAP);
    ::kill(child, SIGKILL);
    ::waitpid(child, &status, 0);
    return steps;
}

} // namespace

long countInstructions(const std::function<void()>& body) {
    const long all = stepsThrough(body), frame = stepsThrough([] {});
    return all < 0 ? -1 : all - frame;
}
