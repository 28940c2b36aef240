#pragma once
// The machine's interfaces with their addresses and routers, as the kernel has them now.

#include "platform/Error.h"
#include "platform/network/NetworkPath.h"

#include <cstdint>
#include <optional>

namespace platform {

struct NetworkInterface {
    struct Address {
        int family = 0; // AF_INET or AF_INET6
        std::string text;
        /// Good for talking to other networks, now and later.
        bool isGlobal = false;
    };
    struct Router {
        std::string address; // empty where everybody is reached directly, as over PPP
        std::optional<std::string> hardwareAddress; // once the kernel has talked to it
    };

    std::string name;
    std::uint32_t index = 0;
    InterfaceType type = InterfaceType::other;
    bool isTunnel = false;
    bool isUp = false; // and has a carrier
    /// Whether it is up, and a default route of either family takes it.
    bool leadsToInternet = false;
    std::vector<Address> addresses;
    std::optional<Router> router;           // of the IPv4 default route
    std::optional<std::string> ipv6Router;

    /// A card, or what stands for one: the machine's own connection to a network.
    bool isPhysical() const { return isEthernetOrWifi() || type == InterfaceType::cellular; }
    bool isEthernetOrWifi() const { return type == InterfaceType::wiredEthernet || type == InterfaceType::wifi; }
    bool hasAddress(int family) const;
};

struct NetworkConfiguration {
    /// Those that lead to the internet come first, the system's favourite at the head.
    std::vector<NetworkInterface> interfaces;
    /// Where IPv4 packets to the internet go; a tunnel when one takes them.
    std::optional<std::string> primaryInterface;

    /// Reads it all afresh. Any thread.
    static Result<NetworkConfiguration> current();

    const NetworkInterface* interface(std::string_view name) const;
    NetworkPath path() const;
};

} // namespace platform
