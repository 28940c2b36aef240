/*
 * Flattens a location into the plain values that widgets show, and chooses the texts for a
 * connection status. getWidgetCluster() builds the entry and, for a multi-hop location, the exit
 * through the same helper, so both are named by the same rules. The text functions map a status to
 * a localized string and keep no state.
 */
#include "KRModels/locations/WidgetCluster.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "KRModels/locations/KRCluster.h"
#include "Localizations/Connection.h"
#include "Localizations/Localizable.h"

#include <algorithm>

namespace kestovane {

namespace {

WidgetCluster single(const KRCluster& cluster) {
    const KRCluster::Location& location = cluster.location;
    bool isVirtual = std::ranges::find(cluster.tags, KRCluster::Tag::virtual_) != cluster.tags.end();
    // The country's name alone is enough only if it has a single location and this one carries no
    // server number; otherwise the full title is made of country and city.
    bool isNamedByCountry = location.country.countryHasSingleLocation && location.serverNumber.value_or("").empty();

    WidgetCluster widget;
    widget.id = cluster.id;
    widget.countryCode = location.country.code;
    widget.countryName = location.country.localizedName;
    widget.city = location.localizedName;
    widget.localizedName =
        isNamedByCountry ? widget.countryName : L10n::Connection::clusterFullTitle(widget.countryName, widget.city);
    widget.countryHasSingleLocation = location.country.countryHasSingleLocation;
    // The virtual tag wins over the cluster's own type. Otherwise the two enums are matched by raw
    // value, and a type that the widgets don't have becomes generic.
    widget.type =
        isVirtual
            ? WidgetClusterType::virtual_
            : coding::fromRaw<WidgetClusterType>(coding::rawValue(cluster.type)).value_or(WidgetClusterType::generic);
    if (cluster.dedicatedServer) widget.dedicatedServerIP = cluster.dedicatedServer->ip;
    return widget;
}

} // namespace

WidgetCluster WidgetCluster::getWidgetCluster(const KRCluster& from) {
    WidgetCluster widget = single(from);
    if (from.exitCluster && from.type == KRClusterType::double_) {
        // Set after single(), so that a virtual tag on the entry doesn't hide that this is a
        // multi-hop location. The exit is made by single() too and so never gets an exit of its
        // own.
        widget.type = WidgetClusterType::double_;
        widget.exitWidgetCluster = std::make_shared<WidgetCluster>(single(*from.exitCluster));
    }
    return widget;
}

std::string text(WidgetConnectionStatus status) {
    switch (status) {
    case WidgetConnectionStatus::connected: return capitalized(L10n::Connection::vpnConnectionConnectedCardStatus());
    case WidgetConnectionStatus::connecting: return capitalized(L10n::Connection::vpnConnectionConnectingStatus());
    case WidgetConnectionStatus::disconnecting:
        return capitalized(L10n::Connection::vpnConnectionDisconnectingStatus());
    case WidgetConnectionStatus::disconnected: return capitalized(L10n::Connection::widgetDisconnectedStateTitle());
    case WidgetConnectionStatus::pausedConnection: return L10n::Connection::connectionDashboardPauseVpnShortTitle();
    }
    // Only a number that is none of the statuses gets here.
    return "";
}

std::string primaryButtonText(WidgetConnectionStatus status) {
    switch (status) {
    case WidgetConnectionStatus::connected:
    case WidgetConnectionStatus::pausedConnection: return L10n::Connection::disconnectButton();
    case WidgetConnectionStatus::connecting:
    case WidgetConnectionStatus::disconnecting: return L10n::Localizable::cancelButton();
    case WidgetConnectionStatus::disconnected: return L10n::Connection::connectButton();
    }
    return "";
}

std::string secondaryButtonText(WidgetConnectionStatus status) {
    return status == WidgetConnectionStatus::pausedConnection ? L10n::Connection::connectionDashboardReconnectButton()
                                                              : L10n::Connection::connectionDashboardPauseButton();
}

} // namespace kestovane
