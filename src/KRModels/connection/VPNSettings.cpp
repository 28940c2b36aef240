#include "KRModels/connection/VPNSettings.h"

namespace kestovane {

std::string VPNSettings::getSettingsString() const {
    return vpnServerId.value_or("none") + (isOnDemandEnabled ? ",1" : ",0") + (isVallorinEnabled ? ",1" : ",0");
}

} // namespace kestovane
