/*
 * Finds the tunnel's device by asking the kernel about this process's descriptors in turn, and
 * pairs the first TUN device with the name of its interface. The provider's errors and the check
 * for address literals live here as well. The descriptor is only looked at, neither duplicated nor
 * closed, so it is good for as long as its owner keeps it open.
 */
#include "PacketTunnel_Tellun/TunnelInterface.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "platform/tunnel/PacketTunnelProvider.h"

#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>

namespace kestovane {

namespace {

constexpr int lastDescriptor = 1024;

/// The interface behind a TUN device's descriptor; nothing for any other descriptor.
std::optional<std::string> interfaceName(int descriptor) {
    ifreq request{};
    // TUNGETIFF fails on a number that is closed or belongs to a file, socket or pipe, so each can
    // be tried blindly. The flag then leaves out TAP devices, which answer too but carry Ethernet
    // frames.
    if (::ioctl(descriptor, TUNGETIFF, &request) != 0 || !(request.ifr_flags & IFF_TUN)) return std::nullopt;
    return request.ifr_name;
}

} // namespace

std::optional<std::int32_t> TunnelInterface::locateTunnelFileDescriptor() {
    for (int descriptor = 0; descriptor <= lastDescriptor; ++descriptor)
        if (interfaceName(descriptor)) return descriptor;
    return std::nullopt;
}

std::optional<TunnelFileDescriptorInfo> TunnelInterface::acquire() {
    const auto descriptor = locateTunnelFileDescriptor();
    if (!descriptor) {
        logTunnelError("Could not locate tunnel file descriptor");
        return std::nullopt;
    }
    // Asked anew, since the descriptor may have been closed after the search.
    auto name = interfaceName(*descriptor);
    if (!name) {
        logTunnelError("Could not resolve interface name for fd: {}", *descriptor);
        return std::nullopt;
    }
    logTunnel("Tunnel fd: {}, interface: {}", *descriptor, *name);
    return TunnelFileDescriptorInfo{*descriptor, std::move(*name)};
}

platform::Error providerError(int code, const std::string& description, const std::string& explanation) {
    const platform::Error error("TellunTunnelProvider", code, description);
    if (explanation.empty()) return error;
    // The plain error goes along inside the explained one, so its code isn't lost.
    return platform::Error::with(platform::tunnel::Explanation{explanation}, description, {error});
}

bool isIPAddressLiteral(const std::string& text) { return isIpAddress(text); }

} // namespace kestovane
