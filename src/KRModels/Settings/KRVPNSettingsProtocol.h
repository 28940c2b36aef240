#pragma once

#include "KRModels/connection/KRVPNProtocol.h"

namespace kestovane {

/// The user's VPN options, as a profile is built from them. The settings store's VPN namespace offers them.
class KRVPNSettingsProtocol {
public:
    virtual ~KRVPNSettingsProtocol() = default;
    virtual KRVPNProtocol vpnProtocol() const = 0;
    virtual KRVPNTransportLayer transportLayer() const = 0;
    virtual KRVPNTransportLayerPort port() const = 0;
    virtual bool isVallorinOn() const = 0;
};

} // namespace kestovane
