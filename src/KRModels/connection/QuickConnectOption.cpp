/*
 * Picks the localized title of a quick-connect option, asking the string tables anew on each call.
 */
#include "KRModels/connection/QuickConnectOption.h"

#include "Localizations/ClustersList.h"
#include "Localizations/Connection.h"

std::string kestovane::localizedTitle(QuickConnectOption option) {
    switch (option) {
    case QuickConnectOption::fastestLocation: return L10n::Connection::quickConnectOptionsFastestTitle();
    case QuickConnectOption::nearestCountry: return L10n::ClustersList::optimalLocationCity();
    case QuickConnectOption::preferredLocation: return L10n::Connection::quickConnectOptionsPreferredTitle();
    }
    // An empty title for a value outside the enum.
    return "";
}
