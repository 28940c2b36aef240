#pragma once

#include "platform/Queue.h"

namespace kestovane {

/// Called on the main queue.
class ReachabilityManagerDelegate {
public:
    virtual ~ReachabilityManagerDelegate() = default;
    virtual void didConnectToWifi() = 0; // or to Ethernet
    virtual void didLoseNetwork() = 0;
    virtual void didConnectToCellular() = 0;
    virtual void didGetUnknownStatus() = 0;
};

/// Whether the machine has a way to the internet beside the tunnel. Any thread.
class ReachabilityManagerProtocol {
public:
    virtual ~ReachabilityManagerProtocol() = default;
    virtual void setDelegate(std::weak_ptr<ReachabilityManagerDelegate> delegate) = 0;
    virtual bool isReachable() const = 0;
    virtual bool isReachableOnEthernetOrWiFi() const = 0;
    virtual bool isReachableOnCellular() const = 0;
};

/// Asks the system at every question. Every change, and how things stand at the start, is posted in the process,
/// logged, and told to the delegate.
class ReachabilityManager final : public ReachabilityManagerProtocol {
public:
    explicit ReachabilityManager(platform::Queue& queue = platform::Queue::main());
    ~ReachabilityManager() override;

    void setDelegate(std::weak_ptr<ReachabilityManagerDelegate> delegate) override;
    bool isReachable() const override;
    bool isReachableOnEthernetOrWiFi() const override;
    bool isReachableOnCellular() const override;

private:
    enum class Status { unknown, notReachable, ethernetOrWiFi, cellular };
    struct Listener;
    Status status() const;

    std::shared_ptr<Listener> listener_;
};

} // namespace kestovane
