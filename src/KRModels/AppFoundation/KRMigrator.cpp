/*
 * Decides whether an upgrade step is due by comparing its version with the one remembered for the
 * bundle and the one now running. The record is a JSON map in the preferences, beside the
 * application's last known version, which stands in for bundles without an entry. Steps have to be
 * asked for in ascending order: once 1.4.0 is remembered, a step for 1.3.0 is skipped.
 */
#include "KRModels/AppFoundation/KRMigrator.h"

#include "KRLog/DiagLog.h"
#include "KRModels/Settings/SettingsUI.h"
#include "coding/Json.h"

namespace kestovane {

namespace {

KRSemanticVersion initialVersion() { return "1.1.0"_version; }

Setting<std::string> text(const char* key) { return {platform::store::Preferences::standard(), key}; }

} // namespace

KRMigrator::Versions KRMigrator::completedMigrations() {
    return coding::fromJson<Versions>(text("kr_migration").get()).value_or(Versions());
}

void KRMigrator::setCompletedMigrations(const Versions& versions) {
    text("kr_migration").set(coding::toJson(versions));
}

KRSemanticVersion KRMigrator::lastKnownMainBundleVersion() {
    return KRSemanticVersion::parse(text("kr_lastKnownMainBundleVersion").get()).value_or(initialVersion());
}

void KRMigrator::setLastKnownMainBundleVersion(const KRSemanticVersion& version) {
    text("kr_lastKnownMainBundleVersion").set(version.description());
}

KRSemanticVersion KRMigrator::lastMigratedVersion(const KRSemanticVersionable& bundle) {
    // Every call stores the version of now: a later one must not take it for what has been migrated.
    static const KRSemanticVersion before = lastKnownMainBundleVersion();
    const Versions completed = completedMigrations();
    const auto found = completed.find(bundle.semanticVersionIdentifier());
    return found == completed.end() ? before : found->second;
}

platform::Result<> KRMigrator::migrate(const KRSemanticVersionable& bundle, KRSemanticVersion to,
                                       const std::function<platform::Result<>()>& handler) {
    const auto current = bundle.semanticVersion();
    if (!current) return {};
    const auto remember = [&](const KRSemanticVersion& version) {
        Versions completed = completedMigrations();
        completed.insert_or_assign(bundle.semanticVersionIdentifier(), version);
        setCompletedMigrations(completed);
    };
    const KRSemanticVersion last = lastMigratedVersion(bundle);
    // Stored before the handler runs, because the last known version moves on below even when the
    // handler fails. Without this entry the next process would start from the current version and
    // skip the failed step.
    if (!completedMigrations().contains(bundle.semanticVersionIdentifier())) remember(last);

    const std::string description = to.description();
    // A step for the running version takes over its build, so that builds can decide: done at
    // 1.4.0 build 10, it is due again at build 12.
    if (to.build == 0 && to == *current) to = *current;
    if (!last.isEarlierBuild(to)) return {};
    platform::Result<> done;
    // A step for a version still ahead returns success without running or being remembered.
    if (to.isEarlierBuild(*current) || to.isIdentical(*current)) {
        DiagLog::shared()->logInfo("[KRMigrator] migrate to " + description);
        done = handler();
        if (done) {
            KRSettings::standard().ui.appMigrationDate.set(platform::Clock::system().date());
            remember(to);
        }
    }
    setLastKnownMainBundleVersion(*current);
    return done;
}

} // namespace kestovane
