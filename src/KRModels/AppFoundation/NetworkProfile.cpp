#include "KRModels/AppFoundation/NetworkProfile.h"

namespace kestovane {

std::string NetworkProfileDescription::getNetworkName() const {
    return std::string(coding::rawValue(type)) + ":" + name.value_or("");
}

} // namespace kestovane
