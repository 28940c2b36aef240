#pragma once

#include "platform/host/RoutePlan.h"
#include "platform/network/Netlink.h"

namespace platform::host {

/// The tunnel's device, addresses and routes. The routes stand in a table of their own that is asked before the
/// machine's; the machine's own tables are never changed. A change puts a second, complete table into force before the
/// first one goes, so that no packet ever finds neither.
///
/// For one thread at a time, always in the same network namespace.
class TunnelNetwork {
public:
    /// Brings the device up. What an earlier process of the same tunnel has left in force stays so until `apply` puts
    /// something in its place, without a gap.
    static Result<TunnelNetwork> open(const std::string& device);

    /// The interface's index.
    int device() const { return device_; }

    /// A failure leaves the earlier settings in force.
    Result<> apply(const tunnel::NetworkSettings&);
    /// After a failure, what is left still takes the traffic; `apply` then makes it whole again.
    Result<> clear();
    /// To be called when addresses or rules of the machine's have changed: its networks stay in reach beside the
    /// tunnel, and the tunnel's rules come back when somebody has removed them.
    Result<> refresh();

    /// Removes what an earlier process has left.
    static Result<> removeLeftovers();

private:
    struct InForce {
        std::uint32_t table = 0; // 0: none
        RoutePlan plan;
        std::map<IpPrefix, RoutePlan::Way> routes;
    };

    TunnelNetwork(netlink::Socket socket, int device, std::string name)
        : socket_(std::move(socket)), device_(device), name_(std::move(name)) {}
    Result<> bringUp();
    Result<> takeOver();
    Result<> setMtu(int mtu);
    Result<std::vector<IpPrefix>> linkNetworks() const;
    Result<> fill(std::uint32_t table, const InForce&);
    Result<> changeRoute(std::uint32_t table, const IpPrefix&, RoutePlan::Way, const RoutePlan&, bool add);
    Result<> changeAddress(const IpPrefix&, bool add);
    Result<> removeAddresses(const std::vector<IpPrefix>& addresses, const std::vector<IpPrefix>& except = {});

    netlink::Socket socket_;
    int device_;
    std::string name_;
    InForce inForce_;
};

} // namespace platform::host
