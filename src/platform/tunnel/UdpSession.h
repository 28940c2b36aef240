#pragma once

#include "platform/Bytes.h"
#include "platform/Error.h"

#include <functional>
#include <memory>

namespace platform::tunnel {

/// Datagrams to and from one endpoint through the tunnel. Safe from any thread. The callbacks run on a queue of the
/// session's own, in order, until it is cancelled or released; one under way on another thread may then still end.
class UdpSession {
public:
    enum class State { invalid, waiting, preparing, ready, failed, cancelled };

    virtual ~UdpSession() = default;

    virtual State state() const = 0;
    virtual bool isViable() const = 0;
    virtual bool hasBetterPath() const = 0;
    /// For logs.
    virtual std::string path() const = 0;

    /// Each observer is called with the value as it is, then at every change.
    virtual void observeState(std::function<void(State)>) = 0;
    virtual void observeViable(std::function<void(bool)>) = 0;
    virtual void observeBetterPath(std::function<void(bool)>) = 0;

    virtual void setReadHandler(std::function<void(const Bytes& datagram)>) = 0;
    /// One datagram; fails while the session is not viable.
    virtual void write(Bytes datagram, std::function<void(const Result<>&)> completion) = 0;

    /// A session to the same endpoint over the better path, which takes this one's place.
    virtual std::shared_ptr<UdpSession> upgraded() = 0;
    virtual void cancel() = 0;
};

} // namespace platform::tunnel
