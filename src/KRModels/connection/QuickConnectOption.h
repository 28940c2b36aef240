#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// Where the quick-connect button leads.
CODING_ENUM_NAMES(QuickConnectOption, fastestLocation, nearestCountry, preferredLocation)

std::string localizedTitle(QuickConnectOption);

} // namespace kestovane
