#pragma once
// A machine on a local network, with a tunnel extension that does what a test says, and the rest of the world behind
// its router.

#include "TemporaryFolder.h"
#include "platform/SocketAddress.h"
#include "platform/host/ControlSocket.h"
#include "rig/Capture.h"
#include "rig/Process.h"

class Machine {
public:
    Machine();
    ~Machine();

    rig::Host host, router;
    TemporaryFolder root;

    /// Returns once the tunnel is connected and has its guard, or its process has ended.
    void startTunnel(const std::map<std::string, std::string>& environment = {});
    std::optional<rig::Process> tunnel;
    /// Of the tunnel's supervisor, and of those that it has started: its guard and the tunnel itself.
    std::vector<pid_t> processes() const;
    /// Keeps the tunnel's device and its packet filter open, as a process does that takes long to end.
    std::vector<platform::Descriptor> holdNetwork() const;
    /// Waits until the tunnel's supervisor and its guard have ended; returns the exit status, or 128 + the signal.
    int waitForEnd();
    /// Ends it from another process; the error, if there is one.
    std::string stop() const;

    /// Sends a message to the extension; its answer, or "refused: …".
    std::string tell(const std::string& message,
                     platform::host::ControlRequest::Kind = platform::host::ControlRequest::Kind::appMessage) const;
    std::string command(const std::string& word) const {
        return tell(word, platform::host::ControlRequest::Kind::command);
    }
    std::filesystem::path controlSocket() const { return root.path() / "run/tellun/control"; }

    /// Sends a datagram; "" or the error. `interface` binds the socket to it.
    std::string send(const std::string& address, const std::string& interface = "") const;

    /// Everything that the tunnel may change.
    std::string networkState() const;
};
