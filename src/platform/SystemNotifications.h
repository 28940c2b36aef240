#pragma once
// What the system tells a program with a user interface, as names in a notification centre.

namespace platform::systemNotifications {

inline constexpr const char* sessionDidBecomeActive = "system.sessionDidBecomeActive";
inline constexpr const char* sessionDidResignActive = "system.sessionDidResignActive";
inline constexpr const char* didWake = "system.didWake";
inline constexpr const char* willSleep = "system.willSleep";
inline constexpr const char* willPowerOff = "system.willPowerOff";
inline constexpr const char* applicationDidFinishLaunching = "system.applicationDidFinishLaunching";
inline constexpr const char* applicationDidBecomeActive = "system.applicationDidBecomeActive";

} // namespace platform::systemNotifications
