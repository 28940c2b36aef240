#pragma once
// Which program of the product runs, which application it belongs to, and the names of the groups that its
// programs share files and secrets under. Derived from the running program's identifier, on any thread.

#include "platform/Bundle.h"

#include <string>

namespace kestovane::BundleUtils {

/// The signing team's identifier and ".".
std::string teamIdentifierPrefix();

/// The application's identifier, also in its extensions and helpers. "" when the program has none.
std::string mainAppBundleIdentifier();
bool isMainApp(const platform::Bundle&);

/// The application's bundle, as far as this process can see it: an extension sees itself.
platform::Bundle mainApp();
/// The bundle of the application's resources.
platform::Bundle resources();

/// The group for files and preferences, and the one for the tunnel's secrets.
std::string applicationGroup();
std::string tunnelGroup();

/// `name`, ".dev" or ".direct" added in builds of these flavours.
std::string appendTargetSuffixTo(const std::string& name);

/// The bundle that a framework of the product names itself by, for its logger.
platform::Bundle framework(const std::string& name);

} // namespace kestovane::BundleUtils
