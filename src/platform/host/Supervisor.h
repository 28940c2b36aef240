#pragma once
// Runs a tunnel extension: gives it a device and a process of its own, and passes on the user's wish to end it. When
// the VPN is lost and wanted on demand, a new process starts, again and again; the device, the routes, the packet
// filter and the DNS servers stay meanwhile, so that nothing leaves beside the VPN.
//
// A second process, the guard, takes the supervisor's place should that be killed, and starts a guard of its own. What
// is to happen then is what happens after any loss.
//
// These processes never start a thread: that is why they may start others at any time.

#include "platform/host/ControlSocket.h"
#include "platform/host/TunnelHost.h"
#include "platform/host/TunnelLock.h"

namespace platform::host {

/// One in a process.
class Supervisor {
public:
    explicit Supervisor(Places places) : places_(std::move(places)) {}

    /// Returns once the tunnel has ended for good, with the status for the process: the machine's network is its own
    /// again. Progress, and why there is no tunnel, goes to standard error.
    int run(const TunnelExtension&);

    /// Ends the tunnel that is up, if there is one, and takes back whatever one has left whose processes were all
    /// killed, or that ended with the machine's power. For any process.
    static Result<> stop(const Places&);

    /// Sends a request to the running tunnel and waits for its answer, also when one process has just ended and the
    /// next is about to start. A refusal is an error. For any process.
    static Result<std::optional<Bytes>> ask(const Places&, const ControlRequest&);

    /// Whether there was a process for the tunnel, which has written a log.
    bool hasStarted() const { return hasStarted_; }

private:
    Result<> open();
    void runProcess(const TunnelExtension&);
    void waitFor(pid_t process);
    void rest(Instant end);
    void keepTrafficIn();
    bool startGuard();
    int end();

    const Places places_;
    TunnelLock lock_;
    std::optional<PacketFilter> filter_;
    Descriptor device_;
    TunnelRecord* record_ = nullptr; // as long as the process
    pid_t guard_ = 0;
    bool hasStarted_ = false, isForced_ = false; // its end
};

} // namespace platform::host
