#pragma once

#include "AsyncVanto/Atomic.h"

#include <string>

namespace kestovane {

/// The hosts that the SDK's requests go to. The current one may change at any time; requests take it as they leave.
/// Safe from any thread.
class KVApiHostData {
public:
    KVApiHostData(std::string host, std::string defaultHost, std::string vpnStatsHost,
                  std::string systemEngineeringHost)
        : defaultHost(std::move(defaultHost)), vpnStatsHost(std::move(vpnStatsHost)),
          systemEngineeringHost(std::move(systemEngineeringHost)), host_(std::move(host)) {}

    const std::string scheme = "https";
    const std::string defaultHost;
    const std::string vpnStatsHost;
    const std::string systemEngineeringHost;

    std::string host() const { return host_.value(); }
    void setHost(std::string host) { host_.setValue(std::move(host)); }
    /// Whether the current host stands in for the main one. For the application; the SDK doesn't read it.
    bool isRestricted() const { return isRestricted_.value(); }
    void setIsRestricted(bool isRestricted) { isRestricted_.setValue(isRestricted); }

private:
    Atomic<std::string> host_;
    Atomic<bool> isRestricted_;
};

} // namespace kestovane
