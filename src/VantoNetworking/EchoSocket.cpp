#include "VantoNetworking/EchoSocket.h"

#include "VantoNetworking/PingError.h"
#include "platform/Random.h"
#include "platform/network/InterfaceBinding.h"
#include "platform/packets/IcmpSocket.h"

#include <cerrno>
#include <cstring>
#include <net/if.h>
#include <sys/socket.h>

namespace kestovane::VantoNetworking {

using platform::Descriptor;
using platform::fail;
using platform::Result;

namespace {

Result<> setOption(const Descriptor& socket, int option, int value) {
    if (::setsockopt(socket.get(), IPPROTO_IP, option, &value, sizeof value) == 0) return {};
    return fail(PingError::with(PingError::socketOptionsSetError, "err: " + std::to_string(errno)));
}

} // namespace

std::uint16_t randomIdentifier() {
    constexpr std::uint16_t excluded = 0xFFFF;
    std::uint16_t number = excluded;
    while (number == excluded)
        if (!platform::fillRandom({reinterpret_cast<std::uint8_t*>(&number), sizeof number})) return 0;
    return number;
}

Result<Descriptor> openEchoSocket(const EchoSocketOptions& options) {
    auto socket = platform::openIcmpSocket();
    if (!socket) return fail(PingError::with(PingError::socketCreationFailed, "error: " + socket.error().text()));
    if (options.timeToLive)
        if (auto set = setOption(*socket, IP_TTL, static_cast<int>(*options.timeToLive)); !set)
            return fail(set.error());
    if (options.dontFragment)
        if (auto set = setOption(*socket, IP_MTU_DISCOVER, *options.dontFragment ? IP_PMTUDISC_DO : IP_PMTUDISC_DONT);
            !set)
            return fail(set.error());
    if (options.interface)
        if (auto bound =
                platform::bindToInterface(socket->get(), AF_INET, ::if_nametoindex(options.interface->c_str()));
            !bound)
            return fail(
                PingError::with(PingError::socketOptionsSetError, "err: " + std::to_string(bound.error().code())));
    return socket;
}

Result<> sendEcho(const Descriptor& socket, const sockaddr_in& address, platform::ByteView request) {
    ssize_t sent = ::sendto(socket.get(), request.data(), request.size(), MSG_NOSIGNAL,
                            reinterpret_cast<const sockaddr*>(&address), sizeof address);
    if (sent == static_cast<ssize_t>(request.size())) return {};
    if (sent >= 0) return fail(PingError::unknownRequestError);
    // No room in the socket's buffer: it would only be worse later.
    if (errno == EAGAIN) return fail(PingError::requestTimeout);
    return fail(PingError::with(PingError::requestError, std::strerror(errno)));
}

void receiveEchoes(const Descriptor& socket, const std::function<void(platform::ByteView)>& handle) {
    platform::Bytes buffer(65535);
    while (socket) {
        ssize_t size = ::recv(socket.get(), buffer.data(), buffer.size(), 0);
        if (size < 0) return;
        handle({buffer.data(), static_cast<std::size_t>(size)});
    }
}

} // namespace kestovane::VantoNetworking
