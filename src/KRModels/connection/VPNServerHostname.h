#pragma once

#include "KRModels/api/KRClusterType.h"

#include <optional>
#include <string>

/// The name by which a server shows itself in TLS: many servers of one location share a certificate.
namespace kestovane::VPNServerHostname {

std::string tlsHostname(const std::string& forHost, std::optional<KRClusterType> serverType);
/// "us-nyc-st001.example" is "us-nyc.example": the last of three or more parts goes.
std::optional<std::string> strippingServerSuffix(const std::optional<std::string>& from);

} // namespace kestovane::VPNServerHostname
