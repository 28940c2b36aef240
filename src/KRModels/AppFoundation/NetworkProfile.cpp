/*
 * Turns a network into text: a label to show, or a key made of its kind and name.
 */
#include "KRModels/AppFoundation/NetworkProfile.h"

#include "Localizations/Settings.h"

namespace kestovane {

std::string NetworkType::name() const {
    switch (type) {
    case NetworkProfileType::wifi: return ssid;
    case NetworkProfileType::cellular: return L10n::Settings::cellularNetworkTitle();
    case NetworkProfileType::ethernet: return "Ethernet";
    }
    return "";
}

std::string NetworkProfileDescription::getNetworkName() const {
    // Without a name, the key ends with the colon.
    return std::string(coding::rawValue(type)) + ":" + name.value_or("");
}

} // namespace kestovane
