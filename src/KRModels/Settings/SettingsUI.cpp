/*
 * Finds the row for an onboarding screen by an index counted from 0, one less than the number in
 * its name: 1 gives screen 2, and 0, 5 or -1 give screen 1.
 */
#include "KRModels/Settings/SettingsUI.h"

namespace kestovane {

const Setting<bool>& KRSettings::UI::onboardingScreen(std::int64_t index) const {
    switch (index) {
    case 1: return isOnboardingScreen2ShownForFirstTime;
    case 2: return isOnboardingScreen3ShownForFirstTime;
    case 3: return isOnboardingScreen4ShownForFirstTime;
    case 4: return isOnboardingScreen5ShownForFirstTime;
    default: return isOnboardingScreen1ShownForFirstTime;
    }
}

} // namespace kestovane
