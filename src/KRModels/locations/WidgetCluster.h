#pragma once
// What the widgets, and the lists of selected and recent locations, know of a location: enough to show it without the
// object database.

#include "coding/Enum.h"
#include "platform/Chain.h"
#include "platform/Uuid.h"

namespace kestovane {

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
    ~WidgetCluster() { platform::releaseChain(exitWidgetCluster, &WidgetCluster::exitWidgetCluster); }
};

/// As the widgets show it.
CODING_ENUM(WidgetConnectionStatus, int, (connected, 0), (connecting, 1), (disconnecting, 2), (disconnected, 3),
            (pausedConnection, 4))

/// What the widget's switch was turned to.
CODING_ENUM(WidgetToggleTriggeredStatus, int, (turnedOn, 0), (turnedOff, 1))

} // namespace kestovane
