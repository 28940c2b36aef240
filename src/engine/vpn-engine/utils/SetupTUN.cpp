/*
 * Supplies the tunnel's descriptor and prepares the sockets beside it. SetupTUN either duplicates
 * the host's descriptor or creates a device, then sets its MTU, its address and its flags through
 * ioctl requests that name the interface. The first step that fails ends the setup, and its error
 * is returned. TuneConnFD is separate and carries on past failures.
 */
#include "engine/vpn-engine/utils/SetupTUN.h"

#include "engine/log/Logger.h"
#include "platform/IpPrefix.h"
#include "platform/Number.h"
#include "platform/packets/Datagrams.h"
#include "platform/packets/Tun.h"

#include <algorithm>
#include <fcntl.h>
#include <net/if.h>
#include <sys/ioctl.h>

namespace engine::utils {

using platform::Descriptor;
using platform::fail;
using platform::Result;

namespace {

Result<Descriptor> newTunDup(int hostDescriptor) {
    Descriptor duplicate(::fcntl(hostDescriptor, F_DUPFD_CLOEXEC, 0));
    if (!duplicate) return fail(platform::lastPosixError("dup tun fd"));
    // The flags are read first so that the others survive. O_NONBLOCK belongs to the open file,
    // which both descriptors share, so the host's own descriptor stops blocking as well.
    const int flags = ::fcntl(duplicate.get(), F_GETFL);
    if (flags < 0 || ::fcntl(duplicate.get(), F_SETFL, flags | O_NONBLOCK) < 0)
        return fail(platform::lastPosixError("set non block"));
    return duplicate;
}

/// The name as it stands when it is "utun" and a number, else the pattern for the first free one.
std::string interfaceName(const std::string& requested) {
    constexpr std::string_view prefix = "utun";
    // The name must leave room for the terminating zero in IFNAMSIZ. "utun7" is kept, while "tun0"
    // becomes the pattern, in which the system replaces %d.
    const bool isFit = requested.starts_with(prefix) && requested.size() < IFNAMSIZ &&
                       platform::numberIn<unsigned>(std::string_view(requested).substr(prefix.size()));
    return isFit ? requested : "utun%d";
}

// One ioctl request for a named interface, with the socket it is sent through. The fields behind
// the name share their storage in `ifreq`, so each send must follow the filling of its own field.
struct InterfaceRequest {
    explicit InterfaceRequest(const std::string& name) : socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        // Copies one byte less than the field holds; the zeroed request supplies the terminator.
        name.copy(request.ifr_name, IFNAMSIZ - 1);
    }
    Result<> send(unsigned long code, const char* what) {
        if (::ioctl(socket.get(), code, &request) != 0) return fail(platform::lastPosixError(what));
        return {};
    }
    Result<> sendAddress(unsigned long code, in_addr address, const char* what) {
        // The netmask and the destination address lie in the same union as `ifr_addr`, so this one
        // field serves all three requests.
        auto* ipv4 = reinterpret_cast<sockaddr_in*>(&request.ifr_addr);
        *ipv4 = {};
        ipv4->sin_family = AF_INET;
        ipv4->sin_addr = address;
        return send(code, what);
    }
    Descriptor socket;
    ifreq request{};
};

Result<> setInterfaceMTU(const std::string& name, int mtu) {
    if (mtu <= 0) return {};
    InterfaceRequest interface(name);
    interface.request.ifr_mtu = mtu;
    return interface.send(SIOCSIFMTU, "set mtu");
}

Result<> setInterfaceAddrCIDR(const std::string& name, const std::string& cidr) {
    if (cidr.empty()) return {};
    const auto prefix = platform::IpPrefix::parse(cidr);
    if (!prefix) return fail("parse CIDR \"" + cidr + "\": invalid CIDR address");
    const auto address = prefix->asIPv4();
    // Counts the length within the last 32 bits. An IPv4 prefix keeps its length; in a 128-bit
    // one, 112 becomes 16, and anything below 96 turns negative and is refused.
    const int length = prefix->length - (prefix->bits() - 32);
    if (!address || length < 0) return fail("invalid IPv4 CIDR");

    // The interface leads to a single other end, which has the same address as far as the system is concerned.
    const in_addr mask{htonl(length == 0 ? 0 : ~std::uint32_t{0} << (32 - length))};
    InterfaceRequest interface(name);
    // The address goes before the netmask, because Linux gives a newly set address a mask of its
    // own, which would replace ours.
    if (auto set = interface.sendAddress(SIOCSIFADDR, *address, "set address"); !set) return set;
    if (auto set = interface.sendAddress(SIOCSIFDSTADDR, *address, "set destination address"); !set) return set;
    if (auto set = interface.sendAddress(SIOCSIFNETMASK, mask, "set netmask"); !set) return set;
    // The addresses have overwritten the flags in the union. Reading them again lets IFF_UP be
    // added without dropping the others.
    if (auto read = interface.send(SIOCGIFFLAGS, "read flags"); !read) return read;
    interface.request.ifr_flags |= IFF_UP;
    return interface.send(SIOCSIFFLAGS, "bring up");
}

Result<Descriptor> newTun(const std::string& requestedName, const std::string& cidr, int mtu) {
    auto descriptor = platform::createTunDevice(interfaceName(requestedName));
    if (!descriptor) return fail("connect utun", descriptor.error());
    // Asks the device for its name, since the pattern doesn't tell which number the system picked.
    const std::string name = platform::tunDeviceName(descriptor->get());
    if (auto set = setInterfaceMTU(name, mtu); !set) return fail(set.error());
    if (auto set = setInterfaceAddrCIDR(name, cidr); !set) return fail(set.error());
    return descriptor;
}

} // namespace

Result<Descriptor> SetupTUN(int hostDescriptor, const std::string& name, const std::string& cidr, int mtu) {
    return hostDescriptor > 0 ? newTunDup(hostDescriptor) : newTun(name, cidr, mtu);
}

bool TuneConnFD(int descriptor, const std::function<bool(int)>& callback) {
    // Calling an empty std::function throws, so the callback must hold something. Its answer alone
    // decides the result; a failure to set the type of service does not change it.
    const bool isKeptOut = callback(descriptor);
    if (!isKeptOut) log::Warn("call conn cb: {}", false);
    const int bestEffort = 0;
    if (::setsockopt(descriptor, IPPROTO_IP, IP_TOS, &bestEffort, sizeof bestEffort) != 0)
        log::Debug("{}", platform::lastPosixError("ip tos").text());
    platform::tuneDatagramSocket(descriptor);
    return isKeptOut;
}

} // namespace engine::utils
