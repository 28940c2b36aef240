#pragma once

#include <memory>
#include <systemd/sd-bus.h>

namespace platform::host {

struct BusFreed {
    void operator()(sd_bus* bus) const { sd_bus_close_unref(bus); }
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};
using SystemBus = std::unique_ptr<sd_bus, BusFreed>;
using BusMessage = std::unique_ptr<sd_bus_message, BusFreed>;

/// The bus on which the machine's services answer. Null where there is none, and when it says nothing for 2 seconds.
/// Each call on it ends in that time, too.
SystemBus openSystemBus();

} // namespace platform::host
