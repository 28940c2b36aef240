#pragma once

#include "KRModels/AppFoundation/KRSemanticVersion.h"
#include "platform/Error.h"

#include <functional>
#include <map>

namespace kestovane {

/// Runs the work that an upgrade of the application takes, once for each version. Steps are asked for one after the
/// other, from one thread. A step that fails, or whose program is not there yet, comes again at the next call.
///
/// On a new machine the count begins at 1.1.0: only steps for later versions ever run. So the application's bundle
/// needs a version of its own (`Bundle::setMain`); without one it counts as 1.0.0.
class KRMigrator {
public:
    /// Runs `handler` when the version `to` lies after the one that the bundle was last migrated to, and not after its
    /// own. Passes on the handler's error. Nothing runs for a bundle whose version isn't one of three numbers.
    static platform::Result<> migrate(const KRSemanticVersionable& bundle, KRSemanticVersion to,
                                      const std::function<platform::Result<>()>& handler);

    /// Of a bundle that has never asked: the version that the application had when this process began to ask.
    static KRSemanticVersion lastMigratedVersion(const KRSemanticVersionable& bundle);

    // What is remembered, in the process's own preferences.
    using Versions = std::map<std::string, KRSemanticVersion>; // by the bundles' identifiers
    static Versions completedMigrations();
    static void setCompletedMigrations(const Versions&);
    static KRSemanticVersion lastKnownMainBundleVersion();
    static void setLastKnownMainBundleVersion(const KRSemanticVersion&);
};

} // namespace kestovane
