#pragma once
// What the widgets, and the lists of selected and recent locations, know of a location: enough to show it without the
// object database.

#include "coding/Enum.h"
#include "platform/Chain.h"
#include "platform/Uuid.h"

namespace kestovane {

struct KRCluster;

CODING_ENUM(WidgetClusterType, std::string_view, (generic, "generic"), (static_, "static"), (double_, "double"),
            (transit, "transit"), (obfuscated, "obfuscated"), (virtual_, "virtual"), (exit, "exit"),
            (dedicatedIp, "dedicated_ip"))

struct WidgetCluster {
    platform::Uuid id;
    std::string countryCode;
    std::string countryName; // as the user reads it, like the next two
    std::string city;
    std::string localizedName;
    bool countryHasSingleLocation = false;
    WidgetClusterType type = WidgetClusterType::generic;
    std::shared_ptr<WidgetCluster> exitWidgetCluster; // of a multi-hop location
    std::optional<std::string> dedicatedServerIP;
    CODING_RECORD(WidgetCluster, id, countryCode, countryName, city, localizedName, countryHasSingleLocation, type,
                  exitWidgetCluster, dedicatedServerIP)

    WidgetCluster() = default;
    WidgetCluster(const WidgetCluster&) = default;
    WidgetCluster(WidgetCluster&&) = default;
    WidgetCluster& operator=(const WidgetCluster&) = default;
    WidgetCluster& operator=(WidgetCluster&&) = default;
    /// With its exit location when it is a multi-hop one.
    static WidgetCluster getWidgetCluster(const KRCluster& from);
    ~WidgetCluster() { platform::releaseChain(exitWidgetCluster, &WidgetCluster::exitWidgetCluster); }
};

/// As the widgets show it.
CODING_ENUM(WidgetConnectionStatus, int, (connected, 0), (connecting, 1), (disconnecting, 2), (disconnected, 3),
            (pausedConnection, 4))

std::string text(WidgetConnectionStatus);
std::string primaryButtonText(WidgetConnectionStatus);
std::string secondaryButtonText(WidgetConnectionStatus);

/// What the widget's switch was turned to.
CODING_ENUM(WidgetToggleTriggeredStatus, int, (turnedOn, 0), (turnedOff, 1))

/// The waves around the connect button, by the resource that moves them.
CODING_ENUM(RippleAnimationState, std::string_view, (positive, "ripple_positive"), (positiveIn, "ripple_positive_in"),
            (positiveOut, "ripple_positive_out"), (destructive, "ripple_destructive"),
            (destructiveIn, "ripple_destructive_in"), (destructiveOut, "ripple_destructive_out"),
            (neutral, "ripple_neutral"))
inline std::string_view animation(RippleAnimationState state) { return coding::rawValue(state); }

} // namespace kestovane
