#pragma once
// Where in the application a connect, a disconnect or a change of server was started. The texts travel between
// the programs and into storage.

#include "coding/Enum.h"

namespace kestovane {

CODING_ENUM(ConnectionEventSource, std::string_view, (recentLocation, "recent_location"),
            (locationsList, "location_list"), (fastestLocation, "fastest_location"),
            (nearestCountry, "nearest_country"), (staticLocationsList, "static_locations_list"),
            (multihopLocationsList, "multihop_locations_list"), (quickConnectButton, "quick_connect"),
            (autoConnect, "auto_connect"), (widget, "widget"), (widgetConnect, "widgetConnect"),
            (widgetDisconnect, "widgetDisconnect"), (widgetPause, "widgetPause"), (widgetResume, "widgetResume"),
            (widgetChangeServer, "widgetChangeServer"), (shortcut, "shortcut"), (dockMenuRecent, "dock_menu_recent"),
            (dockMenu, "dock_menu"), (appStart, "app_start"), (afterWireguardSetup, "after_wireguard_setup"),
            (statusBar, "status_bar"), (statusBarRecent, "status_bar_recent"),
            (mainDisconnectButton, "main_disconnet_button"), (terminate, "terminate"),
            (lockScreenWidget, "lock_screen_widget"), (retry, "retry"), (notification, "notification"),
            (ipInfo, "ip_info"), (pause, "pause"), (locationSearch, "location_search"),
            (protocolChange, "protocol_change"), (reconnectOnMigration, "reconnect_on_migration"),
            (onboarding, "onboarding"), (tarnwellIkev2DisconnectPopup, "tarnwell_ikev2_disconnect_popup"),
            (favoriteLocation, "favorite_location"), (popularLocation, "popular_location"))

/// Those that count as a change of server, and those that count as a connect by hand.
const std::vector<ConnectionEventSource>& serverChangeSources();
const std::vector<ConnectionEventSource>& manualConnectSources();

/// The top-level sections of the application's window.
CODING_ENUM_NAMES(AppSection, home, products, news, settings)

/// What a tunnel keeps on record about the reconfiguration of WireGuard connections.
CODING_ENUM(PersistentAnalyticsEventType, std::int64_t, (wgStartServerReconfigure, 1), (wgNewServerReconfigured, 2),
            (wgStartValidateClientKey, 3), (wgNewKeysReconfigured, 4))

} // namespace kestovane
