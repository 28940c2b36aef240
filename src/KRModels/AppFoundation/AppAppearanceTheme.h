/*
 * Declares the appearance themes with their raw integers and display text.
 */
#pragma once

#include "coding/Enum.h"

namespace kestovane {

CODING_ENUM(AppAppearanceTheme, int, (lightMode, 0), (darkMode, 1), (followSystem, 2))

std::string localizedString(AppAppearanceTheme);

} // namespace kestovane
