/*
 * Numbers the info views and tells from the type alone which controls each one shows: a More and a
 * Close button, thumbs, or none of them.
 */
#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The small views that ask or tell the user something beside the connection.
CODING_ENUM(ConnectionCenterInfoViewType, int, (appRating, 2), (connectionRating, 3), (submittedAppRating, 4),
            (submittedPositiveAppRating, 5), (slavaUkraini, 6))

std::string description(ConnectionCenterInfoViewType);
std::string moreButtonTitle(ConnectionCenterInfoViewType);

constexpr bool isMoreButtonVisible(ConnectionCenterInfoViewType type) {
    return type == ConnectionCenterInfoViewType::appRating || type == ConnectionCenterInfoViewType::slavaUkraini;
}
// Follows the More button, so a type added there gets both. The two submitted ratings have
// neither, nor thumbs.
constexpr bool isCloseButtonVisible(ConnectionCenterInfoViewType type) { return isMoreButtonVisible(type); }
constexpr bool areThumbsVisible(ConnectionCenterInfoViewType type) {
    return type == ConnectionCenterInfoViewType::connectionRating;
}

} // namespace kestovane
