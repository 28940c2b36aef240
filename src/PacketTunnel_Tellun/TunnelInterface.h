#pragma once
// The host opens the tunnel's device in this process but does not say where: it is found among the open descriptors.

#include "platform/Error.h"

#include <optional>

namespace kestovane {

struct TunnelFileDescriptorInfo {
    std::int32_t fd; // stays the host's
    std::string interfaceName;
};

namespace TunnelInterface {
/// The lowest descriptor that is a TUN device.
std::optional<std::int32_t> locateTunnelFileDescriptor();
/// With the name of its interface; a failure is logged.
std::optional<TunnelFileDescriptorInfo> acquire();
} // namespace TunnelInterface

/// An error for the provider's completion handlers. The user is told the explanation, or else the description.
platform::Error providerError(int code, const std::string& description, const std::string& explanation = "");

/// True for an IPv4 or IPv6 address, false for anything else.
bool isIPAddressLiteral(const std::string& text);

} // namespace kestovane
