/*
 * Builds two shared lists on first use, the second extending the first, so a source added to the
 * server changes counts as a manual connect too.
 */
#include "KRModels/features/ConnectionEventSource.h"

namespace kestovane {

using enum ConnectionEventSource;

const std::vector<ConnectionEventSource>& serverChangeSources() {
    static const std::vector sources = {locationsList,   recentLocation,     statusBarRecent,       dockMenuRecent,
                                        locationSearch,  widgetChangeServer, multihopLocationsList, staticLocationsList,
                                        fastestLocation, nearestCountry,     popularLocation};
    return sources;
}

const std::vector<ConnectionEventSource>& manualConnectSources() {
    static const std::vector sources = [] {
        // Works on a copy, since the shared list must stay without the six sources added next.
        std::vector all = serverChangeSources();
        all.insert(all.end(),
                   {quickConnectButton, shortcut, widget, widgetConnect, lockScreenWidget, favoriteLocation});
        return all;
    }();
    return sources;
}

} // namespace kestovane
