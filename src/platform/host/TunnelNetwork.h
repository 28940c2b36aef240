#pragma once

#include "platform/host/PacketFilter.h"
#include "platform/host/RoutePlan.h"
#include "platform/network/Netlink.h"

namespace platform::host {

/// The tunnel's device, addresses and routes. The routes stand in a table of their own that is asked before the
/// machine's; the machine's own tables are never changed. A change puts a second, complete table into force before the
/// first one goes, so that no packet ever finds neither.
///
/// Nothing here relies on what was set earlier: others change networks too. Each operation compares what shall be with
/// what the kernel has, and changes the difference. The packet filter keeps the traffic in meanwhile.
///
/// For one thread at a time, always in the same network namespace.
class TunnelNetwork {
public:
    /// `descriptor` is a TUN device's, which must stay open. Brings the device up. What an earlier process has left in
    /// force for this device stays so until `apply` or `clear`. The filter must outlast this object.
    static Result<TunnelNetwork> open(int descriptor, PacketFilter& filter);

    /// The interface's index.
    int device() const { return device_; }

    /// A failure leaves the earlier settings in force.
    Result<> apply(const tunnel::NetworkSettings&);
    /// After a failure, what is left still takes the traffic; `apply` then makes it whole again.
    Result<> clear();
    /// To be called when anything of the machine's network has changed: brings back what others have taken from the
    /// tunnel, the device itself included, and keeps the networks in reach that the machine is now connected to.
    Result<> restore();

    /// Whether settings are in force, an earlier process's included. True when that can't be told.
    bool isInForce() const;

    /// Removes what an earlier process has left, also the device: it would stay for as long as anybody has it open.
    static Result<> removeLeftovers(PacketFilter& filter);

private:
    using Ways = std::map<IpPrefix, RoutePlan::Way>;
    struct Filtered {
        Ways routes;
        std::vector<IpPrefix> shared; // addresses of the tunnel that another interface also has
        friend bool operator==(const Filtered&, const Filtered&) = default;
    };
    /// Private networks behind another tunnel, a company's say, stay in reach. The filter needn't know: it lets through
    /// what goes into that tunnel, and when that one ends, packets for them must not leave in the clear.
    struct Routes {
        Ways table;
        Filtered filter;
    };
    struct Wanted {
        std::uint32_t table = 0; // 0: none
        RoutePlan plan;
        std::optional<int> mtu;
    };

    TunnelNetwork(netlink::Socket socket, int descriptor, std::string name, PacketFilter& filter)
        : socket_(std::move(socket)), descriptor_(descriptor), name_(std::move(name)), filter_(filter) {}

    Result<Routes> routesOf(const RoutePlan&) const;
    Result<std::vector<IpPrefix>> linkNetworks() const;
    Result<std::vector<IpPrefix>> networksBehindTunnels() const;
    Result<std::vector<IpPrefix>> addresses(bool ofThisDevice = true) const;

    Result<> establish(const Wanted&, const Ways&);
    Result<> bringUp(std::optional<int> mtu);
    Result<> correctRoutes(const Wanted&, const Ways&);
    Result<> addRoute(const Wanted&, const IpPrefix&, RoutePlan::Way);
    Result<> changeAddress(const IpPrefix&, bool add);
    Result<> removeAddresses(const std::vector<IpPrefix>& except);

    netlink::Socket socket_;
    const int descriptor_;
    int device_ = 0;
    std::string name_;
    PacketFilter& filter_;
    Wanted wanted_;
    std::optional<Filtered> filtered_; // as the filter has it
};

} // namespace platform::host
