/*
 * Ties the application's update choices to two stores: the channel and the gradual release records
 * live in the group's defaults, handed over first, and the settings built on updater_ live in the
 * standard defaults, handed over second. A setting joins a key to its namespace and, where one is
 * given, a default. The free functions turn a chosen channel into a feed path and an interval into
 * seconds.
 */
#pragma once

#include "KRModels/AppFoundation/BundleIdentity.h"
#include "KRModels/AppFoundation/Dates.h"
#include "KRModels/AppFoundation/KRSemanticVersion.h"
#include "KRModels/Settings/KRSettings.h"

namespace kestovane {

CODING_ENUM(ReleaseChannel, int, (stable, 1), (publicBeta, 2))
inline constexpr ReleaseChannel defaultReleaseChannel = ReleaseChannel::stable;
/// Below the update server's address.
constexpr std::string_view feedURLPath(ReleaseChannel channel) {
    // Anything other than stable takes the beta path, so a channel added to the enum would land
    // there until it gets its own case.
    return channel == ReleaseChannel::stable ? "macOS/stable/appcast.xml" : "macOS/beta/appcast/appcast.xml";
}

/// In seconds.
CODING_ENUM(UpdateInterval, int, (daily, 86'400), (weekly, 604'800))
inline constexpr UpdateInterval defaultUpdateInterval = UpdateInterval::weekly;
constexpr double timeInterval(UpdateInterval interval) { return coding::rawValue(interval); }

/// How the application keeps itself up to date.
class KRSettings::Updates : public SettingsNamespace {
    // Passed by address as a default below; a bundle version that doesn't parse becomes a
    // default-constructed version.
    static KRSemanticVersion ownVersion() {
        return KRSemanticVersion::parse(BundleUtils::mainAppVersion()).value_or(KRSemanticVersion());
    }
    // Must stay above the settings built on it, since members are initialised in declaration
    // order.
    SettingsNamespace updater_; // which keeps its settings in the process's own preferences

public:
    using ReleaseChannel = kestovane::ReleaseChannel;
    using UpdateInterval = kestovane::UpdateInterval;

    Updates(UserDefaults groupUserDefaults, UserDefaults standardUserDefaults)
        : SettingsNamespace(std::move(groupUserDefaults)),
          updater_(std::move(standardUserDefaults), OnRemoval::keepsLastValue) {}

    Setting<ReleaseChannel> releaseChannel{*this, "updates_releaseChannel", defaultReleaseChannel};
    Setting<std::optional<std::int64_t>> lastSavedGradualReleasePercents{*this, "lastSavedGradualReleasePercents"};
    Setting<std::int64_t> userGradualReleaseChance{*this, "userGradualReleaseChance"};
    Setting<KRSemanticVersion> lastSavedGradualReleaseVersion{*this, "lastSavedGradualReleaseVersion", &ownVersion};
    Setting<platform::Date> lastTimeUserGotUpdateWindow{*this, "lastTimeUserGotUpdateWindow", distantPast()};

    // The updater's own.
    Setting<bool> automaticallyChecksForUpdates{updater_, kept("SUEnableAutomaticChecks"), true};
    Setting<bool> automaticallyDownloadsUpdates{updater_, kept("SUAutomaticallyUpdate"), true};
    Setting<UpdateInterval> updateCheckInterval{updater_, kept("SUScheduledCheckInterval"), defaultUpdateInterval};
    Setting<std::optional<platform::Date>> lastUpdateCheckDate{updater_, kept("SULastCheckTime")};

    // Asks stored() because get() can't tell a user who chose stable from one who never chose.
    bool isReleaseChannelSet() const { return releaseChannel.stored().has_value(); }
};

} // namespace kestovane
