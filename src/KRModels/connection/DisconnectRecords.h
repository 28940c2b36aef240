#pragma once
// What the settings keep about the last disconnects, so that the application can tell those that nobody asked for.

#include "KRModels/features/ConnectionEventSource.h"
#include "platform/Clock.h"

namespace kestovane {

/// How the VPN stood at one moment of the application's life.
struct UnintentionalDisconnectListenerRecord {
    CODING_NESTED_ENUM_NAMES(Kind, didEnterBackground, didBecomeActive, termination)
    CODING_NESTED_ENUM_NAMES(VPNStatus, connected, disconnected)
    Kind kind{};
    double timestamp = 0; // seconds
    VPNStatus vpnStatus{};
    CODING_RECORD(UnintentionalDisconnectListenerRecord, kind, timestamp, vpnStatus)
};

/// The last disconnect that was asked for, and where.
struct IntentionalDisconnectRecord {
    platform::Date date;
    std::optional<ConnectionEventSource> source;
    CODING_RECORD(IntentionalDisconnectRecord, date, source)
};

} // namespace kestovane
