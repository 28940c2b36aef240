#pragma once

#include <string>
#include <vector>

namespace rig {

struct Disturbance {
    std::string name, command;
};

/// What other programs do to the network of a machine with a tunnel: its eth0 has 192.168.7.2/24 and fd07::2/64,
/// routers at .1 and ::1, and all is as before in the end. `lease` is an address that draws a part of the internet to
/// the link.
inline std::vector<Disturbance> disturbances(const std::string& lease) {
    auto withAddress = [](const std::string& address) {
        return "ip addr add " + address + " dev eth0; sleep 0.1; ip addr del " + address + " dev eth0";
    };
    return {
        {"device down and up", "ip link set tun0 down; ip link set tun0 up"},
        {"device down", "ip link set tun0 down"},
        {"device removed", "ip link del tun0"},
        {"address removed", "ip addr flush dev tun0"},
        {"tables emptied", // of which one is there
         "for t in 17001 17002; do ip route flush table $t || true; ip -6 route flush table $t || true; done"},
        {"rules removed", "ip rule del priority 17000; ip -6 rule del priority 17000"},
        {"firewall emptied", "nft flush ruleset"},
        {"a rule before the tunnel's", "ip rule add priority 1 lookup main; sleep 0.1; ip rule del priority 1"},
        {"IPv6 off and on", "sysctl net.ipv6.conf.all.disable_ipv6=1; sysctl net.ipv6.conf.all.disable_ipv6=0;"
                            "ip addr add fd07::2/64 dev eth0; ip -6 route add default via fd07::1"},
        {"new default route", "ip route replace default via 192.168.7.1"},
        {"public lease", withAddress(lease)},
        {"public IPv6 prefix", withAddress("2001:db8:9::2/64")},
        {"lease around the tunnel's own network", withAddress("10.200.0.50/8")},
    };
}

} // namespace rig
