#pragma once

#include "platform/Property.h"

namespace platform::tunnel {

/// How a VPN profile says to connect. A profile of another kind than a tunnel provider has no configuration.
struct ProviderProtocol {
    std::optional<std::string> username;
    std::optional<Bytes> passwordReference; // of a keychain item
    std::optional<PropertyMap> providerConfiguration;
};

} // namespace platform::tunnel
