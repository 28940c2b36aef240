#pragma once
// The system extensions that the application installs, and what its screens say while the user permits one.

#include "coding/Enum.h"

namespace kestovane {

enum class SysExType { wireGuard, antivirus, transparentProxy, dnsProxy, tellun };
inline constexpr SysExType allSysExTypes[] = {SysExType::wireGuard, SysExType::antivirus, SysExType::transparentProxy,
                                              SysExType::dnsProxy, SysExType::tellun};

/// What the system knows the extension by: its raw value, which begins with the application's own identifier.
std::string bundleIdentifier(SysExType);
std::optional<SysExType> sysExType(const std::string& bundleIdentifier);

CODING_ENUM_NAMES(SysExPermissionType, wireGuard, tellun, tarnwell, antivirus, webContentBlocker)

SysExType sysExType(SysExPermissionType);
std::string title(SysExPermissionType);
std::optional<std::string> learnButtonTitle(SysExPermissionType);

// The system's settings look different from version to version; so do these.
std::string description(SysExPermissionType);
std::string approveButtonTitle(SysExPermissionType);
/// The name of the instruction video.
std::string video(SysExPermissionType);

} // namespace kestovane
