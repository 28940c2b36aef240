/*
 * Names the connection types in the user's language and compares the rules of two networks.
 */
#include "KRModels/features/WiFiNetwork.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "Localizations/Settings.h"

namespace kestovane {

std::string title(WiFiNetworkConnectionType type) {
    switch (type) {
    case WiFiNetworkConnectionType::autoConnect: return L10n::Settings::wifiNetworksAlwaysConnectType();
    case WiFiNetworkConnectionType::disconnect: return L10n::Settings::wifiNetworksTerminateConnectionType();
    case WiFiNetworkConnectionType::ignore: return L10n::Settings::wifiNetworksIgnoreType();
    }
    // Reached only by a value outside the enumeration, such as a 3 that was cast to it.
    return "";
}

bool operator==(const WiFiNetwork& a, const WiFiNetwork& b) {
    return a.type == b.type && isCanonicallyEqual(a.name, b.name);
}

} // namespace kestovane
