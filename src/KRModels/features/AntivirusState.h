#pragma once
// Where the antivirus stands, between its components and from one launch to the next.

#include "coding/Enum.h"

namespace kestovane {

CODING_ENUM_NAMES(AntivirusInitializationState, unknown, initialized, failureToInitialize)
constexpr void codingAsObject(AntivirusInitializationState) {}

/// What is to become of the real-time protection once the antivirus is ready.
CODING_ENUM_NAMES(RealtimeProtectionStatusAfterInitialization, dontChange, enable, disable)
constexpr void codingAsObject(RealtimeProtectionStatusAfterInitialization) {}

/// What started an update.
CODING_ENUM_NAMES(AntivirusUpdateSource, background, manual, scan, firstScan)

} // namespace kestovane
