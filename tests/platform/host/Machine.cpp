/*
 * Builds a small network of a host and a router, runs the scripted tunnel on the host and lets
 * tests act on it and look at the outcome. The constructor sets up links, addresses and routes;
 * startTunnel() then has to come before the methods that ask for the tunnel's process, as they use
 * its id unchecked. Commands and sockets that depend on the host's network go through `host`.
 * Methods that return a text mostly use an empty one for success.
 */
#include "Machine.h"

#include "platform/Dial.h"
#include "platform/host/Supervisor.h"
#include "platform/network/InterfaceBinding.h"

#include <cstring>
#include <linux/netlink.h>
#include <net/if.h>
#include <sstream>
#include <sys/syscall.h>

using namespace std::chrono_literals;

Machine::Machine() {
    // Or the kernel's own address would come into force at some time during the test.
    host.set("net/ipv6/conf/default/accept_dad", "0");
    rig::connect(host, "eth0", "192.168.7.2/24", router, "eth0", "192.168.7.1/24");
    // Addresses on the router's loopback stand in for remote servers: the host reaches them
    // through its default routes.
    for (const char* address : {"203.0.113.1/32", "203.0.113.9/32", "198.51.100.1/32", "2001:db8:9::1/128"})
        router.ip("addr add " + std::string(address) + " dev lo");
    for (auto [side, address] : {std::pair{&host, "fd07::2/64"}, {&router, "fd07::1/64"}})
        side->ip("addr add " + std::string(address) + " dev eth0 nodad");
    // The kernel accepts a gateway only if it can be reached over a link, so the routes come after
    // the addresses.
    host.ip("route add default via 192.168.7.1");
    host.ip("route add default via fd07::1");
    host.shell("printf 'search lan\\nnameserver 192.168.7.1\\noptions edns0' > /etc/resolv.conf");
}

Machine::~Machine() {
    tunnel.reset();
    stop(); // its guard may have taken over
}

void Machine::startTunnel(const std::map<std::string, std::string>& environment) {
    std::map<std::string, std::string> all = environment;
    // emplace keeps an entry that is already there, so a test can set its own TELLUN_ROOT.
    all.emplace("TELLUN_ROOT", root.path());
    tunnel.reset();
    tunnel.emplace(host, SCRIPTED_TUNNEL, std::vector<std::string>(), all, root.path() / "output");
    // On a slow machine, its guard starts after it has connected.
    if (tunnel->prints(": connected\n")) rig::eventually([&] { return processes().size() == 3; });
}

// The tunnel's own process comes first, then its direct children; grandchildren are not listed.
std::vector<pid_t> Machine::processes() const {
    std::vector<pid_t> all{tunnel->id()};
    std::istringstream children(host.shell("pgrep -P " + std::to_string(tunnel->id())));
    for (pid_t child; children >> child;) all.push_back(child);
    return all;
}

// Copies the tunnel's descriptors for its TUN device and its netfilter sockets. What the kernel
// ties to these open files outlives the process for as long as the caller keeps the result.
std::vector<platform::Descriptor> Machine::holdNetwork() const {
    const platform::Descriptor process(static_cast<int>(::syscall(SYS_pidfd_open, tunnel->id(), 0)));
    std::vector<platform::Descriptor> held;
    for (const auto& file : std::filesystem::directory_iterator("/proc/" + std::to_string(tunnel->id()) + "/fd")) {
        // Entries of the fd folder are named after descriptor numbers. pidfd_getfd makes a
        // duplicate that shares the open file, unlike opening the path again.
        platform::Descriptor copy(
            static_cast<int>(::syscall(SYS_pidfd_getfd, process.get(), std::stoi(file.path().filename().string()), 0)));
        int protocol = 0;
        socklen_t size = sizeof protocol;
        // On anything but a socket getsockopt fails, and the link's target decides instead.
        const bool isFilter =
            ::getsockopt(copy.get(), SOL_SOCKET, SO_PROTOCOL, &protocol, &size) == 0 && protocol == NETLINK_NETFILTER;
        if (isFilter || std::filesystem::read_symlink(file) == "/dev/net/tun") held.push_back(std::move(copy));
    }
    return held;
}

int Machine::waitForEnd() {
    const int status = tunnel->wait();
    // The guard has ended once the lock is free.
    host.shell("flock --timeout 10 " + (root.path() / "run/tellun/tunnel.lock").string() + " true");
    return status;
}

std::string Machine::stop() const {
    return host.run([&]() -> std::string {
        const auto stopped = platform::host::Supervisor::stop({.runFolder = root.path() / "run/tellun"});
        return stopped ? "" : stopped.error().text();
    });
}

// Gives "refused: " and the reason on an error, the reply's text if there is one, and "" for a
// reply without content.
std::string Machine::tell(const std::string& message, platform::host::ControlRequest::Kind kind) const {
    auto reply = platform::host::ask(controlSocket(), {kind, platform::Bytes(message.begin(), message.end())},
                                     platform::Context().withTimeout(10s));
    if (!reply) return "refused: " + reply.error().text();
    return *reply ? std::string(platform::textOf(**reply)) : "";
}

std::string Machine::send(const std::string& address, const std::string& interface) const {
    return host.run([&]() -> std::string {
        auto to = platform::SocketAddress::from(address, 9999);
        // Interface numbers belong to a network namespace, so the name is looked up in here,
        // within host.run.
        auto socket = platform::dialUdp(*to, {.control = [&](int descriptor) -> platform::Result<> {
            if (interface.empty()) return {};
            return platform::bindToInterface(descriptor, to->family(), ::if_nametoindex(interface.c_str()));
        }});
        if (!socket) return socket.error().text();
        return ::send(socket->get(), "x", 1, 0) == 1 ? "" : std::strerror(errno);
    });
}

// Meant to be compared as text. IPv6 routes that expire are left out, since their countdown would
// differ between two calls; `%N` also shows where a symbolic link leads.
std::string Machine::networkState() const {
    return host.shell("ip rule; ip -6 rule; ip route show table all; ip -6 route show table all | grep -v ' expires ';"
                      "ip -brief addr; nft list ruleset; stat -c '%A %N' /etc/resolv.conf; cat /etc/resolv.conf; "
                      "sysctl -a 2>/dev/null | grep rp_filter");
}
