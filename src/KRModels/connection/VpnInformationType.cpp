/*
 * Supplies the texts and the identifier for a row about the VPN, each chosen by a switch on the
 * row's kind. The text of an address range isn't handled here: it is kept with the row and has its
 * own accessor.
 */
#include "KRModels/connection/VpnInformationType.h"

#include "Localizations/Connection.h"
#include "Localizations/DynamicIP.h"
#include "Localizations/Settings.h"

namespace kestovane {

std::optional<std::string> VpnInformationType::title() const {
    switch (row_) {
    case ipRotatorWithRange:
    case ipRotator: return L10n::Settings::settingsRotateIpCellTitle();
    case ipRandomizer: return L10n::DynamicIP::multiIpTitle();
    case killSwitch: return L10n::Connection::vpnViewKillSwitch();
    case autoConnect: return L10n::Connection::vpnViewAutoConnect();
    case valLorin: return "Vallorin";
    case invisibleOnLan: return L10n::Settings::settingsInvisibleOnLanTitle();
    case tarnwell: return "Tarnwell";
    // Four rows end here: `connectionTime`, `ip`, `currentProtocol` and `currentLocation`. All but
    // `ip` have a subtitle instead.
    default: return std::nullopt;
    }
}

std::optional<std::string> VpnInformationType::subtitle() const {
    switch (row_) {
    case connectionTime: return L10n::Connection::vpnViewConnectionTime();
    case currentProtocol: return L10n::Connection::vpnViewProtocol();
    case currentLocation: return L10n::Connection::vpnViewLocation();
    default: return std::nullopt;
    }
}

bool VpnInformationType::isSetting() const {
    // Lists the rows that aren't settings, so a newly added row counts as a setting until it is
    // named here.
    return row_ != connectionTime && row_ != ip && row_ != currentProtocol && row_ != currentLocation;
}

std::string VpnInformationType::accessabilityIdentified() const {
    // Without a default case, a compiler that checks switches over enumerations can point out a
    // row that was forgotten.
    switch (row_) {
    case ipRotatorWithRange:
    case ipRotator: return "ip_rotator";
    case ipRandomizer: return "ip_randomizer";
    case connectionTime: return "connection_time";
    case ip: return "ip";
    case currentProtocol: return "current_protocol";
    case killSwitch: return "kill_switch";
    case autoConnect: return "auto_connect";
    case valLorin: return "val_lorin";
    case invisibleOnLan: return "invisible_on_lan";
    case currentLocation: return "current_location";
    case tarnwell: return "tarnwell";
    }
    // Reached only when the value is none of the enumerators.
    return "";
}

} // namespace kestovane
