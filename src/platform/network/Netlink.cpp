#include "platform/network/Netlink.h"

#include <array>
#include <cerrno>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

namespace platform::netlink {

Error error(std::string_view what, int number) { return wrap(what, Error(nl_geterror(number))); }

Result<Socket> connect() {
    Socket socket(nl_socket_alloc());
    if (!socket) return fail("no memory for a netlink socket");
    if (int status = nl_connect(socket.get(), NETLINK_ROUTE); status < 0)
        return fail(error("open netlink socket", status));
    return socket;
}

Result<Descriptor> subscribe(unsigned groups) {
    Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE));
    if (!socket) return fail(lastPosixError("open netlink socket"));
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = groups;
    if (::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0)
        return fail(lastPosixError("subscribe to network changes"));
    return socket;
}

void takeMessages(const Descriptor& subscription) {
    std::array<char, 32768> ignored;
    // A message that got lost for want of room was one too.
    while (::recv(subscription.get(), ignored.data(), ignored.size(), 0) >= 0 || errno == ENOBUFS) continue;
}

Result<Owned<nl_cache>> listInterfaces(const Socket& socket) {
    return list("list interfaces", [&](auto** to) { return rtnl_link_alloc_cache(socket.get(), AF_UNSPEC, to); });
}
Result<Owned<nl_cache>> listAddresses(const Socket& socket) {
    return list("list addresses", [&](auto** to) { return rtnl_addr_alloc_cache(socket.get(), to); });
}
Result<Owned<nl_cache>> listRoutes(const Socket& socket) {
    return list("list routes", [&](auto** to) { return rtnl_route_alloc_cache(socket.get(), AF_UNSPEC, 0, to); });
}

} // namespace platform::netlink
