/*
 * Connects to the system bus and carries the handshake through step by step, so that neither it
 * nor a later call outlasts the same limit.
 */
#include "platform/host/SystemBus.h"

#include "platform/Clock.h"

namespace platform::host {

using namespace std::chrono_literals;

namespace {
constexpr std::chrono::microseconds patience = 2s;
}

SystemBus openSystemBus() {
    sd_bus* opened = nullptr;
    if (sd_bus_open_system(&opened) < 0) return nullptr;
    SystemBus bus(opened);
    sd_bus_set_method_call_timeout(opened, patience.count());
    // A call would wait for the connection, however long that takes.
    const Instant deadline = Clock::system().after(patience);
    // Zero means that the handshake is under way, a negative number that it has failed. As long as
    // sd_bus_process() gets something done it is called again at once.
    for (int isReady; (isReady = sd_bus_is_ready(opened)) <= 0;) {
        const auto left = std::chrono::ceil<std::chrono::microseconds>(deadline - Clock::system().now());
        const int processed = isReady < 0 || left <= 0s ? -1 : sd_bus_process(opened, nullptr);
        if (processed < 0) return nullptr;
        // Waits for the time left at most.
        if (processed == 0) sd_bus_wait(opened, static_cast<std::uint64_t>(left.count()));
    }
    return bus;
}

} // namespace platform::host
