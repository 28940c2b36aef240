#pragma once

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <filesystem>
#include <sys/types.h>

namespace platform::host {

/// Tells all processes of the machine whether a tunnel is up, and who runs it. The kernel keeps this: it is right
/// however a process ends.
class TunnelLock {
public:
    TunnelLock() = default;
    static Result<TunnelLock> open(const std::filesystem::path& file);

    /// False while others hold it. This process holds it then, and so does each one that it forks: until the last of
    /// them has ended, or closed this object.
    bool take() const;

    /// Waits until no other process is the supervisor: then this one is, until it ends.
    void becomeSupervisor() const;
    /// 0 when there is none at the moment.
    pid_t supervisor() const;

    /// Makes this process the tunnel's, until it ends.
    void becomeTunnel() const;
    /// Kills the tunnel's process, if there is one. Returns when it does nothing any more.
    void killTunnel() const;

private:
    explicit TunnelLock(Descriptor file) : file_(std::move(file)) {}
    void lock(off_t byte) const;
    pid_t holder(off_t first, off_t count) const;

    Descriptor file_;
};

} // namespace platform::host
