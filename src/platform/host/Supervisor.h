#pragma once
// Runs a tunnel extension as the system would: gives it a device and a process of its own, and passes on the user's
// wish to end it. When the VPN is lost and wanted on demand, a new process starts, again and again; the device, the
// routes, the packet filter and the DNS servers stay meanwhile, so that nothing leaves beside the VPN.
//
// This process never starts a thread: that is why it may start others at any time.

#include "platform/host/Guard.h"
#include "platform/host/TunnelHost.h"

namespace platform::host {

/// One in a process.
class Supervisor {
public:
    /// Fails when a tunnel is up already.
    static Result<Supervisor> prepare(const Places&);

    /// Takes back what a tunnel has left whose processes were all killed, or that ended with the machine's power. Fails
    /// when one is up.
    static Result<> tidyUp(const Places&);

    /// Returns once the tunnel has ended for good, with the status for the process. Progress goes to standard error.
    int run(const TunnelExtension&);

private:
    Supervisor(Places places, Guard guard) : places_(std::move(places)), guard_(std::move(guard)) {}
    int runProcess(const TunnelExtension&, std::optional<Duration> delay);
    int waitFor(pid_t process);
    int end(int status);

    Places places_;
    Guard guard_;
    Descriptor device_;
    std::optional<PacketFilter> filter_;
    TunnelRecord* record_ = nullptr; // as long as the process
};

} // namespace platform::host
