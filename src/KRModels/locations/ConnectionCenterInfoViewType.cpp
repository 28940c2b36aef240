/*
 * Gives each info view its text and the title of its More button, mostly from the localized
 * tables; the donation appeal and its button are written here in English.
 */
#include "KRModels/locations/ConnectionCenterInfoViewType.h"

#include "Localizations/Connection.h"
#include "Localizations/Localizable.h"

namespace kestovane {

using enum ConnectionCenterInfoViewType;

std::string description(ConnectionCenterInfoViewType type) {
    switch (type) {
    case appRating: return L10n::Connection::appRatingQuestionTitle();
    case connectionRating: return L10n::Connection::connectionHappyWithConnectionTipDescription();
    case submittedAppRating: return L10n::Connection::appRatingSubmittedTitle();
    case submittedPositiveAppRating: return L10n::Connection::appRatingSubmittedPositiveTitle();
    case slavaUkraini: return "🇺🇦\nStop the war! Donate to the humanitarian Red Cross mission in Ukraine\n🇺🇦";
    }
    // Reached only by a number cast to the type that matches none of the five cases.
    return "";
}

std::string moreButtonTitle(ConnectionCenterInfoViewType type) {
    if (type == slavaUkraini) return "Donate";
    return type == appRating ? L10n::Connection::appRatingQuestionButton() : L10n::Localizable::moreButton();
}

} // namespace kestovane
