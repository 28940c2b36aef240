/*
 * Gives the loop its suffixed name, and defines the error reported for bodies that never began.
 */
#include "AsyncVanto/AsyncExecutableThread.h"

namespace kestovane {

const platform::Error AsyncExecutableThread::cancelled{"thread cancelled"};

AsyncExecutableThread::AsyncExecutableThread(const std::string& name, platform::Clock& clock)
    : loop_(name + "-AsyncExecutableThread", clock) {}

} // namespace kestovane
